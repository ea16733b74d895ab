import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import './page';
import {lookForCards} from '../src/community/cards';
import {account} from '../src/core/state';
import {told} from '../src/parts/toast';

const minute = 60_000, asked: string[] = [];
const service = {running: [] as object[], cards: [{id: 'a', title: 'First light'}] as object[]};
const fetch = async (address: string, {body}: {body: string}) => {
    const {action, data} = JSON.parse(body);
    if (address === '/ipc/snapshot')
        return Response.json(
            {running: service.running, entries: [], downloads: [], preferences: {games: {}, activity: {}}});
    if (action !== 'drop') return Response.json({cards: []});
    asked.push(data.gameId);
    return Response.json({card: service.cards.shift() ?? null});
};
Object.assign(globalThis, {fetch});
Object.assign(document, {hidden: true});

test('a game that runs brings a card after a minute, also while the window is hidden, then every ten', async () => {
    let now = 1_000 * minute;
    Date.now = () => now;
    const game = {gameId: 'angband', startedAt: now, seconds: 0, canShareGame: true};
    service.running = [game, {...game, gameId: 'web-game-1', canShareGame: false}];
    await lookForCards();
    deepEqual(asked, []);                                     // nobody is signed in
    account.value = {phase: 'signed-in', accountKey: 'robin'} as never;
    const after = async (minutes: number) => {
        now += minutes * minute;
        await lookForCards();
        return asked.length;
    };
    deepEqual([await after(.5), await after(.5), await after(9), await after(1)], [0, 1, 1, 2]);
    deepEqual(told.value.map(({text}) => text), ['You found a card in angband: “First light”.']);
    service.running = [];
    deepEqual(await after(60), 2);
});
