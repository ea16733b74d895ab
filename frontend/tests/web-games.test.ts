import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {isPrivate, openAddress} from '../src/library/play';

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
