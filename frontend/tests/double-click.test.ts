import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';

test('the second click of a double click does nothing but what the first one did', async () => {
    const page = new EventTarget();
    Object.assign(globalThis, {addEventListener: page.addEventListener.bind(page)});
    await import('../src/parts/double-click');

    let counted: string[] = [];
    const control = (textContent: string) => ({textContent, ariaLabel: null, closest() { return this; }});
    type Control = ReturnType<typeof control>;
    const press = (target: Control, detail: number) => {
        for (const type of ['mousedown', 'click']) {
            const event = Object.assign(new Event(type, {cancelable: true}), {detail});
            Object.defineProperty(event, 'target', {value: target});
            if (page.dispatchEvent(event) && type === 'click') counted.push(target.textContent);
        }
    };
    const pressed = (...targets: Control[]) => {
        counted = [];
        targets.forEach((target, at) => press(target, at + 1));
        return counted;
    };

    const next = control('Next'), play = control('Play'), cross = control('Remove'), dialog = control('New collection');
    deepEqual(pressed(next, next, next), ['Next', 'Next', 'Next']);
    deepEqual(pressed(cross, control('Remove'), dialog), ['Remove']);
    press(play, 1);
    play.textContent = 'Stop';
    press(play, 2);
    deepEqual(counted, ['Remove', 'Play']);
    press(play, 1);
    press(cross, 0);                                                         // by the keyboard
    deepEqual(counted, ['Remove', 'Play', 'Stop', 'Remove']);
});
