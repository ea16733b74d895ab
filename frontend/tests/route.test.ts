import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';

Object.assign(globalThis, {location: {hash: ''}, addEventListener() {}});

test('a page is found where it was left, and another of its sheets at the top', async () => {
    const {leaveAt, path, returnTo} = await import('../src/core/route');
    const openAt = (address: string) => {
        path.value = address;
        return returnTo();
    };
    openAt('/game/paper-boats/files');
    leaveAt(500);
    deepEqual(['/downloads', '/game/paper-boats', '/game/paper-boats/files'].map(openAt), [0, 0, 500]);
});

test('whoever comes back from a form goes on where they were', async () => {
    const {leaveAt, path, returnTo} = await import('../src/core/route');
    path.value = '/discussion/trains';
    leaveAt(2000);
    for (const form of ['/discussion/trains/report/a-post', '/discussion/trains/change']) {
        path.value = form;
        leaveAt(0);
    }
    path.value = '/discussion/trains';
    deepEqual(returnTo(), 2000);
});

test('a link from outside leads to what it names, also where the player has been or still is', async () => {
    const {follow, followed, leaveAt, path, returnTo} = await import('../src/core/route');
    const answer = '/discussion/trains/an-answer';
    path.value = answer;
    for (const isStillThere of [false, true]) {
        leaveAt(2000);
        if (!isStillThere) path.value = '/downloads';
        const before = followed.value;
        follow(answer);
        deepEqual(followed.value > before, isStillThere);
        path.value = answer;
        deepEqual(returnTo(), 0);
    }
});
