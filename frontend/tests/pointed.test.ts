import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';

test('a game’s menu opens once the button is up, also when nobody hears of that', async () => {
    const page = new EventTarget(), waiting = new Map<object, {at: number; act: () => void}>();
    let now = 0;
    Object.assign(globalThis, {
        addEventListener: page.addEventListener.bind(page),
        clearTimeout: (timer: object) => waiting.delete(timer),
        setTimeout: (act: () => void, after = 0) => {
            const timer = {};
            waiting.set(timer, {at: now + after, act});
            return timer;
        },
    });
    const {pointAt, pointed} = await import('../src/parts/pointed');
    const press = (gameId: string, buttons = 2) =>
        pointAt(gameId)({clientX: 0, clientY: 0, buttons, preventDefault() {}} as MouseEvent);
    const hear = (...events: string[]) => events.forEach(event => page.dispatchEvent(new Event(event)));
    const openedIn = (milliseconds: number) => {
        now += milliseconds;
        for (const [timer, {at, act}] of waiting) if (at <= now && waiting.delete(timer)) act();
        const {gameId} = pointed.value ?? {};
        pointed.value = null;
        return gameId;
    };

    press('by key', 0);
    deepEqual(openedIn(0), 'by key');
    press('clicked');
    deepEqual(openedIn(100), undefined);
    hear('pointerup');
    deepEqual([openedIn(0), openedIn(500)], ['clicked', undefined]);
    press('held');
    deepEqual(openedIn(500), 'held');
    hear('pointerup');
    deepEqual(openedIn(0), 'held');
    press('tapped');
    deepEqual(openedIn(500), 'tapped');
    hear('pointerdown', 'pointerup');
    deepEqual(openedIn(500), undefined);
});
