import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';

test('a page that is still filled opens where it was left, unless the player scrolls meanwhile', async () => {
    const page = new EventTarget(), steps: (() => void)[] = [];
    Object.assign(globalThis, {
        addEventListener: page.addEventListener.bind(page), document: {documentElement: {classList: new Set()}},
        requestAnimationFrame: (done: () => void) => setTimeout(() => [steps.shift()?.(), done()]),
    });
    const {scrollBack} = await import('../src/frame/scroll-back');
    const room = {
        length: 0, at: 0,
        get scrollTop() { return this.at; },
        set scrollTop(top: number) { this.at = Math.min(top, this.length); },
    };
    const comeBack = async (...meanwhile: (() => void)[]) => {
        Object.assign(room, {length: 100, at: 0});
        steps.splice(0, steps.length, ...meanwhile);
        await scrollBack(room as unknown as Element, 900, new AbortController());
        return room.at;
    };
    const arrive = () => (room.length = 2000), wait = () => {}, turnWheel = () => page.dispatchEvent(new Event('wheel'));
    deepEqual(await comeBack(wait, arrive), 900);
    deepEqual(await comeBack(wait, turnWheel, arrive), 100);
});
