import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';

test('the second click of a double click does nothing but what the first one did', async () => {
    const page = new EventTarget();
    Object.assign(globalThis, {addEventListener: page.addEventListener.bind(page)});
    await import('../src/parts/double-click');

    const control = (textContent: string) =>
        ({textContent, ariaLabel: null, closest() { return this; }, matches: () => true});
    let now = 0, counted: string[] = [];
    const press = (target: ReturnType<typeof control>, {after = 300, clientX = 0, detail = 1} = {}) => {
        now += after;
        for (const type of ['mousedown', 'click']) {
            const event = Object.assign(new Event(type, {cancelable: true}), {detail, clientX, clientY: 0});
            Object.defineProperties(event, {target: {value: target}, timeStamp: {value: now}});
            if (page.dispatchEvent(event) && type === 'click') counted.push(target.textContent);
        }
    };
    const counts = (...texts: string[]) => {
        deepEqual(counted, texts);
        counted = [];
        now += 1000;
    };

    const next = control('Next'), cross = control('Remove'), play = control('Play'), dialog = control('New collection');
    for (let i = 0; i < 4; ++i) press(next);
    counts('Next', 'Next', 'Next', 'Next');
    press(cross);
    press(dialog);
    counts('Remove');
    press(play);
    play.textContent = 'Stop';
    press(play);
    press(play);
    counts('Play', 'Stop');
    press(cross);
    press(next, {clientX: 40});
    press(dialog, {detail: 0});
    counts('Remove', 'Next', 'New collection');
});
