import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import type {Capture} from '../src/core/records';
import {moveEnd, moveStart, openFilm, readPosition} from '../src/captures/clips';

/// A core that answers when the test lets it.
const asked: {clip: {start: number; end: number}; answer: (text: string, code?: string) => void}[] = [];
const core: typeof fetch = (address, init) => new Promise(done => {
    if (String(address).endsWith('end_operation')) {
        asked.at(-1)!.answer('The action was interrupted. Please try again.');
        return done(Response.json(null));
    }
    const answer = (text: string, code = '') => done(text
        ? new Response(JSON.stringify(text), {status: 400, headers: {'x-tolvu-code': code}})
        : new Response('film', {headers: {'content-type': 'application/octet-stream'}}));
    asked.push({clip: JSON.parse(String(init?.body)).clip, answer});
});
const goOn = () => new Promise(done => setTimeout(done, 5));
const answer = async (text = '', code = '') => {
    asked.at(-1)!.answer(text, code);
    await goOn();
};
const open = () => openFilm({id: 'film', gameId: 'boats', kind: 'replay', seconds: 300, markers: []} as unknown as Capture);

test('a clip stays within the film and two minutes, whichever end is moved', () => {
    const clip = {start: 100, end: 200};
    deepEqual(moveStart(clip, 60, 300), {start: 60, end: 180});
    deepEqual(moveStart(clip, 250, 300), {start: 250, end: 251});
    deepEqual(moveStart(clip, 400, 300), {start: 299, end: 300});
    deepEqual(moveEnd(clip, 500, 300), {start: 180, end: 300});
    deepEqual(moveEnd(clip, 0, 300), {start: 0, end: 1});
});

test('a place in a film is typed as minutes and seconds, or as seconds', () => {
    deepEqual(['1:05', ' 65 ', '1:01:05', '', '1:75', '-3', '1.5'].map(readPosition), [65, 65, 3665, null, null, null, null]);
});

test('while the player looks through a film, only the places where he stays are asked for', async () => {
    Object.assign(globalThis, {window: {}, fetch: core});
    const film = open();
    for (const second of [3, 4, 5, 9]) void film.goTo(second);
    await goOn();
    await answer();
    await answer();
    deepEqual(asked.map(({clip}) => clip.start), [3, 9]);

    // What the clip holds is there already.
    void film.moveStart(9);
    void film.moveEnd(20);
    await goOn();
    await answer();
    void film.play();
    await goOn();
    await answer();
    deepEqual(asked.at(-1)!.clip, {start: 9, end: 20});
    film.playedTo(19.5);
    equal(film.isPlaying.value, true);
    film.playedTo(20);
    deepEqual([film.isPlaying.value, film.at.value], [false, 9]);
    void film.goTo(15);
    await goOn();
    equal(asked.length, 4);

    // Who goes elsewhere waits for no clip that he does not want any more.
    void film.moveEnd(100);
    await goOn();
    await answer();
    const played = film.play();
    await goOn();
    equal(film.wanted.value!.end, 100);
    void film.goTo(200);
    await played;
    await goOn();
    deepEqual([film.wanted.value, film.refusal.value, asked.at(-1)!.clip.start], [null, '', 200]);
    await answer();
    equal(asked.length, 7);

    // A refusal goes with the next try, and a film that was closed asks for nothing more.
    void film.goTo(50);
    await goOn();
    await answer('The local data file is unavailable.', 'no_recorder');
    equal(film.refusal.value,
        'The recorder has to be installed first: on the overlay’s Captures tab, while you play.');
    void film.goTo(60);
    equal(film.refusal.value, '');
    await goOn();
    void film.play();
    film.close();
    await answer();
    equal(asked.length, 9);
});
