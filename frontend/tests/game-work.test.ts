import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import type {GameWork} from '../src/core/records';

const work: GameWork = {
    gameId: 'custom-boats', kind: 'backup', state: 'running', began: 1, seconds: 0, done: 2, total: 8, message: '',
    file: '', operation: 'custom-boats', canCancel: true, isWaiting: false,
};
/// What the core does, and what it answers to the page that began a backup.
let works: GameWork[] = [work];
let endBackup: (answer: Response) => void;
const snapshot = {
    preferences: {settings: {}, games: {}, activity: {}}, entries: [], running: [], downloads: [],
    notifications: {items: [], enabled: {}}, releases: null,
};
const answers: Record<string, () => unknown> = {
    snapshot: () => snapshot,
    game_work: () => works,
    back_up_game_files: () => new Promise(answer => (endBackup = answer)),
};
const fetch = async (address: string) => {
    const answer = await answers[address.replace('/ipc/', '')]?.();
    return answer instanceof Response ? answer : Response.json(answer ?? null);
};
const window = Object.assign(new EventTarget(), {location: {hash: '#/'}});
const document = Object.assign(new EventTarget(), {
    hidden: false, documentElement: {classList: new Set()}, querySelector: () => null, hasFocus: () => true,
});
Object.assign(globalThis, {
    window, document, fetch, location: window.location, addEventListener: window.addEventListener.bind(window),
    localStorage: {getItem: () => null, setItem: () => {}, removeItem: () => {}},
});
const hear = async (now: GameWork[]) => {
    works = now;
    window.dispatchEvent(new Event('tolvu:tolvu-game-work'));
    await new Promise(done => setTimeout(done, 5));
};

test('a page that comes back finds the work, and tells its end once', async () => {
    const {followWork, going, isInUse} = await import('../src/library/game-work');
    const {refresh} = await import('../src/core/state');
    const {watchNews} = await import('../src/frame/news');
    const {told} = await import('../src/parts/toast');
    await refresh();
    followWork();
    watchNews();
    await hear(works);
    equal(going.value[0].total, 8);
    equal(isInUse('custom-boats'), true);

    await hear([{...work, state: 'complete', message: 'Backed up.'}]);
    await hear([{...work, state: 'complete', message: 'Backed up.'}]);
    equal(isInUse('custom-boats'), false);
    deepEqual(told.value.map(({text}) => text), ['custom-boats: Backed up.']);
});

test('a game counts as in use exactly while the core refuses to change it', async () => {
    const {isInUse} = await import('../src/library/game-work');
    const {refresh} = await import('../src/core/state');
    const boats = {gameId: 'boats', id: 'download-1', createdAt: 1};
    const look = async (now: object) => {
        Object.assign(snapshot, {running: [], downloads: [], ...now});
        await refresh();
        return isInUse('boats');
    };
    equal(await look({running: [boats]}), true);
    const states = {downloading: true, queued: true, paused: true, failed: false, complete: false, cancelled: false};
    for (const [status, isHeld] of Object.entries(states))
        equal(await look({downloads: [{...boats, status}]}), isHeld, status);
    equal(await look({}), false);
});

test('who pressed reads there why a backup failed, not in a message too', async () => {
    const {backUp} = await import('../src/library/game-work');
    const {told} = await import('../src/parts/toast');
    told.value = [];
    const backup = backUp('custom-boats')();
    await hear([{...work, began: 2}]);
    await hear([{...work, began: 2, state: 'failed', message: 'No room.'}]);
    endBackup(new Response('"No room."', {status: 400}));
    await rejects(() => backup, /No room/);
    deepEqual(told.value, []);

    const ended = backUp('custom-boats')();
    await hear([{...work, began: 3}]);
    await hear([{...work, began: 3, state: 'cancelled', message: 'The game backup was interrupted.'}]);
    endBackup(new Response('"The game backup was interrupted."', {status: 400}));
    await ended;                                              // the player knows: he pressed "Cancel"
    const refused = backUp('custom-boats')();                 // before it began
    await hear(works);
    endBackup(new Response('"Busy."', {status: 400}));
    await rejects(() => refused, /Busy/);
    deepEqual(told.value, []);

    await hear([{...work, began: 4}]);                        // begun before the page came back
    await hear([{...work, began: 4, state: 'failed', message: 'No room.'}]);
    equal(told.value.length, 1);
});
