import './page';
import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {Refusal} from '../src/core/api';
import {path} from '../src/core/route';
import {account} from '../src/core/state';
import {play, saveLaunchOptions, started} from '../src/library/play';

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
