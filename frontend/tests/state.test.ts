import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {choicesOf, choose, refresh} from '../src/core/state';

test('changes that are made at once all hold, though each sends the whole record', async () => {
    let game = {notes: '', favorite: false, collections: ['a']};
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
    await Promise.all([
        choose('doom', {notes: 'at the gate'}),
        choose('doom', {favorite: true}),
        choose('doom', ({collections}) => ({collections: [...collections, 'b']})),
        choose('doom', ({collections}) => ({collections: [...collections, 'c']})),
    ]);
    deepEqual(game, {notes: 'at the gate', favorite: true, collections: ['a', 'b', 'c']});
    deepEqual(choicesOf('doom'), game);
});
