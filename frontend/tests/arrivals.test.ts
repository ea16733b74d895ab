import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';

/// As much of a window as modules ask for while they load.
class Nothing {
    observe() {}
}
const window = Object.assign(new EventTarget(), {
    location: {hash: ''}, ResizeObserver: Nothing,
    document: {documentElement: {classList: new Set()}, fonts: {load: async () => {}}},
});
Object.assign(globalThis, {window}, window, {addEventListener: window.addEventListener.bind(window)});

test('shortcuts and links that came before the player was known are taken each time they are', async () => {
    const {receive} = await import('../src/frame/arrivals');
    const {account} = await import('../src/core/state');
    let shortcuts: string[] = [], played: string[] = [];
    const answers: Record<string, () => unknown> = {
        take_social_library_target: () => null,
        play_pending_library_shortcut: () => {
            if (!shortcuts.length) return null;
            played.push(shortcuts.shift()!);
            return {error: null};
        },
    };
    const fetch = async (address: string) => {
        const answer = answers[address.replace('/ipc/', '')];
        return answer ? new Response(JSON.stringify(answer())) : new Response('""', {status: 400});
    };
    Object.assign(globalThis, {fetch});
    const become = async (phase: string) => {
        account.value = {phase} as typeof account.value;
        await new Promise(done => setTimeout(done, 20));
    };
    receive();
    for (const phase of ['signed-in', 'offline']) {
        shortcuts = ['doom', 'quake'];
        played = [];
        await become('signed-out');
        deepEqual(played, []);
        await become(phase);
        deepEqual(played, ['doom', 'quake']);
    }
});
