import './page';
import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import {Refusal} from '../src/core/api';
import {path} from '../src/core/route';
import {account, refresh} from '../src/core/state';
import {gameOf} from '../src/library/games';
import {play, saveLaunchOptions, started, stopGame, wasStopped} from '../src/library/play';
import {startAdvice} from '../src/parts/advice';
import {told} from '../src/parts/toast';

test('what puts a refused start right is offered where it can be done; offline, that is to go online first', async () => {
    const refused = async (phase: string, code?: string) => {
        account.value = {phase} as typeof account.value;
        const start = () => Promise.reject(Object.assign(new Refusal('It changed.'), {code}));
        const {message, remedy} = await started('openttd', start).then(() => null!, (refusal: Refusal) => refusal);
        return [message, remedy?.label];
    };
    const offline = ['It changed. That can be done once you are online.', 'Go online'];
    for (const [code, label] of [
        ['other_program', 'Review executable'], ['other_profile', 'Launch options'], ['no_disc', 'Choose your disc image…'],
    ]) {
        deepEqual(await refused('signed-in', code), ['It changed.', label]);
        deepEqual(await refused('offline', code), offline);
    }
    deepEqual(await refused('offline'), ['It changed.', undefined]);
    path.value = '/game/openttd/launch';
    deepEqual(await refused('signed-in', 'other_profile'), ['It changed.', undefined], 'the player is there already');
});

test('a game starts with the arguments that were typed right before', async () => {
    const asked: string[] = [];
    const answers: Record<string, unknown> = {
        snapshot: {
            entries: [{gameId: 'openttd', versionLabel: '15.3'}], preferences: {games: {}}, running: [], downloads: [],
        },
        game_launch_profiles: {defaultArguments: ''},
    };
    const fetch = async (address: string) => {
        const command = address.replace('/ipc/', '');
        asked.push(command);
        return Response.json(answers[command] ?? null);
    };
    Object.assign(globalThis, {fetch});
    await Promise.all([saveLaunchOptions('openttd', {arguments: '-f'}), play('openttd')]);
    deepEqual(asked.filter(one => one !== 'snapshot'), ['game_launch_profiles', 'save_launch_options', 'launch_game']);
});

test('a game that failed as soon as it began says so, and one that the player stopped does not', async () => {
    const session = (exitCode: number | null, seconds: number) => ({startedAt: 7, endedAt: 8, seconds, exitCode});
    const told = (exitCode: number | null, seconds: number, fromHere = false) =>
        startAdvice([session(exitCode, seconds), session(0, 600)], fromHere);
    equal(told(1, 0, true), 'It ended at once, with code 1. “Check the files” may tell why.');
    equal(told(139, 2), 'It ended at once, with code 139.');
    deepEqual([told(1, 3), told(0, 1), told(null, 1), startAdvice([], true)], Array(4).fill(undefined));

    const library = {entries: [], downloads: [], running: [{gameId: 'openttd', startedAt: 7, seconds: 1}]};
    const play = (...sessions: object[]) => {
        const preferences = {games: {}, activity: {openttd: {sessions}}}, snapshot = {...library, preferences};
        Object.assign(globalThis, {fetch: async (address: string) =>
            Response.json(address.endsWith('snapshot') ? snapshot : null)});
        return refresh();
    };
    await play();
    await stopGame('openttd');
    await play(session(1, 1));
    equal(wasStopped(gameOf('openttd')), true);
    await play({...session(1, 1), startedAt: 9}, session(1, 1));
    equal(wasStopped(gameOf('openttd')), false);
});

test('a game that stays when it is stopped can be ended by force, for a minute and as long as it runs', async () => {
    const asked: unknown[] = [], waiting: (() => unknown)[] = [], ending: typeof waiting = [], {now} = Date;
    let running: object[] = [], passed = 0;
    const run = (startedAt?: number) => {
        running = startedAt ? [{gameId: 'openttd', startedAt, seconds: 1}] : [];
        return refresh();
    };
    Date.now = () => now() + passed;
    Object.assign(globalThis, {
        setTimeout: (act: () => unknown, time: number) => void (time === 5000 ? waiting : ending).push(act),
        fetch: async (address: string, {body}: {body: string}) => {
            if (address.endsWith('stop_game')) asked.push(JSON.parse(body));
            return Response.json(address.endsWith('snapshot') ? {entries: [], downloads: [], running} : null);
        },
    });
    const stopped = async (meanwhile = async () => {}) => {
        told.value = [];
        await run(7);
        await stopGame('openttd', 'OpenTTD');
        await meanwhile();
        await waiting.pop()!();
        return told.value[0];
    };
    const {text, offer} = (await stopped())!;
    equal(text, 'OpenTTD is still open. It may be asking you whether to save.');
    equal(offer!.word, 'End it without saving');
    await offer!.act();
    deepEqual(asked, [{gameId: 'openttd'}, {gameId: 'openttd', now: true}]);
    equal(offer!.isTaken!(), false);
    await run();
    equal(offer!.isTaken!(), true);

    const {offer: later} = (await stopped())!;
    equal(later!.isTaken!(), false);
    ending.pop()!();
    equal(told.value.length, 0);
    passed = 60_000;
    equal(later!.isTaken!(), true);
    for (const meanwhile of [() => run(), () => run(9)]) equal(await stopped(meanwhile), undefined);
});
