import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {refresh} from '../src/core/state';
import {lookAtNext} from '../src/frame/releases';

test('what the player has, wants or follows is looked up once a day, also when its host refuses or the clock was ahead', async () => {
    const hoursAgo = (hours: number) => ({checkedAt: Date.now() - hours * 3_600_000});
    const settings = {offline: false};
    const snapshot = () => ({
        running: [], downloads: [], entries: [{gameId: 'installed'}, {gameId: 'ahead'}, {gameId: 'own', custom: true}],
        preferences: {games: {wished: {wishlist: true}, followed: {followed: true}, noted: {notes: 'later'}}, settings},
        releases: {installed: hoursAgo(30), wished: hoursAgo(40), followed: hoursAgo(20), noted: hoursAgo(90),
            ahead: hoursAgo(-50)},
    });
    const asked: string[] = [];
    const fetch = async (address: string, {body}: {body: string}) => {
        if (address === '/ipc/snapshot') return new Response(JSON.stringify(snapshot()));
        asked.push(JSON.parse(body).gameId);
        return asked.length === 1 ? new Response('"Could not reach GitHub."', {status: 400})
            : new Response(JSON.stringify(hoursAgo(0)));
    };
    Object.assign(globalThis, {window: {}, fetch});
    await refresh(true);
    for (let i = 0; i < 5; ++i) await lookAtNext();
    deepEqual(asked, ['ahead', 'wished', 'installed']);
});
