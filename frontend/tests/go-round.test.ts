import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';

test('Tab leads from the last place of the page to the first, and stays in a dialog', async () => {
    const page = new EventTarget();
    let focused = '';
    const place = (name: string, {isClosed = false, isSeen = true} = {}) =>
        ({name, matches: () => isClosed, checkVisibility: () => isSeen, focus: () => void (focused = name)});
    const room = (...places: ReturnType<typeof place>[]) => ({querySelectorAll: () => places});
    const back = place('Back'), play = place('Play'), settings = place('Settings');
    const body = room(place('Forward', {isClosed: true}), back, play, settings, place('Dismiss', {isSeen: false}));
    const dialogs: ReturnType<typeof room>[] = [];
    Object.assign(globalThis, {
        addEventListener: page.addEventListener.bind(page), location: {hash: ''},
        document: {body, querySelectorAll: () => dialogs},
    });
    await import('../src/parts/go-round');

    const next = (target: ReturnType<typeof place>, shiftKey = false) => {
        const event = Object.assign(new Event('keydown', {cancelable: true}),
            {key: shiftKey ? 'Unidentified' : 'Tab', code: 'Tab', shiftKey});
        Object.defineProperty(event, 'target', {value: target});
        return page.dispatchEvent(event) ? 'by itself' : focused;
    };
    deepEqual([next(settings), next(play), next(back, true), next(settings, true)],
        ['Back', 'by itself', 'Settings', 'by itself']);
    const name = place('Name'), create = place('Create');
    dialogs.push(room(name, create));
    deepEqual([next(create), next(name, true)], ['Name', 'Create']);
});
