import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import type {Panel} from '../src/core/records';
import {findNote, look, pin} from '../src/library/pinned-note';

test('the overlay finds the note that it pinned above this game, as long as the launcher has it', async () => {
    const kept = new Map<string, string>();
    let panel: Panel | null = null;
    const fetch = async (address: string, {body}: {body: string}) => {
        if (address.endsWith('set')) panel = JSON.parse(body).panel;
        return panel ? new Response('null') : new Response('"Pin a note first."', {status: 400});
    };
    const localStorage = {
        getItem: (name: string) => kept.get(name) ?? null,
        setItem: (name: string, text: string) => void kept.set(name, text),
    };
    Object.assign(globalThis, {window: {}, fetch, localStorage});
    const chosen = {gameId: 'boats', timer: null, opacity: 80};

    await pin('Mill\n\nAsk for oil.\n', chosen);
    deepEqual(panel, {...chosen, title: 'Mill', body: 'Ask for oil.'});
    await pin('Ask for oil.', chosen);
    deepEqual(panel, {...chosen, title: '', body: 'Ask for oil.'});

    await findNote('bears');
    equal(look.value, null);
    await findNote('boats');
    deepEqual(look.value, chosen);
    panel = null;                                             // the game has ended meanwhile
    await findNote('boats');
    equal(look.value, null);
});
