import './page';
import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import {refresh} from '../src/core/state';
import {projects, type Project} from '../src/library/catalogue';
import {gameOf, library, wayToPlay} from '../src/library/games';
import {isPrivate, openAddress, stopGame} from '../src/library/play';

test('while the tick is on, whatever the gaming browser opens is private', async () => {
    const asked: boolean[] = [];
    const fetch = async (_: string, {body}: {body: string}) => {
        asked.push(JSON.parse(body).privateSession);
        return new Response('1');
    };
    Object.assign(globalThis, {window: {}, fetch});
    await openAddress('https://games.example');
    isPrivate.value = true;
    await openAddress('https://games.example', 'Arena');
    deepEqual(asked, [false, true]);
});

test('what was played in the browser is there, and what was unpinned has left the library', async () => {
    const games = {tic80: {librarySaved: true}, doom: {favorite: true}, 'web-game-1': {favorite: true}};
    const snapshot = {preferences: {games, activity: {}}, entries: [], running: [], downloads: [], releases: null};
    Object.assign(globalThis, {window: {}, fetch: async () => new Response(JSON.stringify(snapshot))});
    projects.value = [{id: 'tic80', browser: true}, {id: 'doom', browser: true}] as unknown as Project[];
    await refresh();
    deepEqual(library.value.map(({id}) => id), ['tic80', 'doom']);
    equal(wayToPlay(gameOf('tic80')), 'page');
    equal(wayToPlay(gameOf('doom')), undefined);
});

test('a game that has ended before it is stopped is stopped', async () => {
    let code = 'already_ended';
    const refused = async () => Response.json('No.', {status: 400, headers: {'x-tolvu-code': code}});
    Object.assign(globalThis, {fetch: refused});
    await stopGame('doom');
    code = '';
    await rejects(() => stopGame('doom'), /No/);
});
