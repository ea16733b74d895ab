import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {Refusal} from '../src/core/api';
import {account, choicesOf, choose, refresh} from '../src/core/state';

test('changes that are made at once all hold, and so does what the core changed meanwhile', async () => {
    let game = {notes: '', favorite: false, collections: ['a'], cover: ''};
    const answers = {
        set_game_preferences: ({value}: {value: typeof game}) => void (game = value),
        snapshot: () => ({preferences: {games: {doom: game}}, running: [], downloads: [], releases: null}),
    };
    const fetch = async (address: string, {body}: {body: string}) => {
        const answer = answers[address.replace('/ipc/', '') as keyof typeof answers](JSON.parse(body));
        return new Response(JSON.stringify(answer ?? null));
    };
    Object.assign(globalThis, {window: {}, fetch});
    await refresh();
    game = {...game, cover: 'chosen just now'};
    await Promise.all([
        choose('doom', {notes: 'at the gate'}),
        choose('doom', {favorite: true}),
        choose('doom', ({collections}) => ({collections: [...collections, 'b']})),
        choose('doom', ({collections}) => ({collections: [...collections, 'c']})),
    ]);
    deepEqual(game, {notes: 'at the gate', favorite: true, collections: ['a', 'b', 'c'], cover: 'chosen just now'});
    deepEqual(choicesOf('doom'), game);
});

test('a session that ends without a word does not leave the player before a dead library', async () => {
    const answers: Record<string, [number, unknown]> = {
        snapshot: [400, 'Sign in to Tolvu before using your library.'],
        native_auth_status: [200, {phase: 'offline'}],
    };
    const fetch = async (address: string) => {
        const [status, answer] = answers[address.replace('/ipc/', '')];
        return new Response(JSON.stringify(answer), {status});
    };
    Object.assign(globalThis, {window: {}, fetch});
    await refresh();
    deepEqual(account.value, {phase: 'offline'});
});

test('a refusal with a code is read as its sentence', () => {
    const told = (text: string) => [new Refusal(text).message, new Refusal(text).code];
    const changed = '{"code":"account_changed","message":"The connected account changed.","status":409}';
    deepEqual(told(changed), ['The connected account changed.', 'account_changed']);
    for (const text of ['Library busy.', '{a brace}', '{"code":"x"}']) deepEqual(told(text), [text, '']);
});
