import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';

test('the field that is written in stays where it is, and so does what was shown, until the player goes on', async () => {
    const window = new EventTarget(), observers: (() => void)[] = [];
    /// What stands above both on the page, and how far the field has grown.
    let above = 0, grown = 0;
    const room = Object.assign(new EventTarget(), {scrollTop: 0});
    const at = (place: number) => ({
        matches: () => true, getBoundingClientRect: () => ({top: above + place - room.scrollTop}),
        scrollIntoView: () => (room.scrollTop = above + place - 300),
    });
    const field = at(1000), answer = at(600), document: {activeElement: unknown} = {activeElement: null};
    class ResizeObserver {
        constructor(change: () => void) {
            observers.push(change);
        }
        observe() {}
    }
    Object.assign(globalThis, {
        ResizeObserver, document, innerHeight: 800, addEventListener: window.addEventListener.bind(window),
    });
    const {keepStill} = await import('../src/parts/still');
    const page = {closest: () => room, contains: (one: unknown) => one === field, get clientHeight() {
        return 2000 + above + grown;
    }};
    const still = keepStill(page as unknown as Element);
    const come = (height: number) => {
        above += height;
        observers.forEach(change => change());
        return room.scrollTop;
    };
    const scroll = (top: number) => {
        room.scrollTop = top;
        room.dispatchEvent(new Event('scroll'));
    };
    deepEqual(come(100), 0);
    still.show(answer as unknown as Element);
    above += 50;
    room.dispatchEvent(new Event('scroll'));                  // of what was shown, after more has come in above
    deepEqual([room.scrollTop, come(0)], [400, 450]);
    window.dispatchEvent(new Event('wheel'));
    deepEqual(come(50), 450);
    document.activeElement = field;
    scroll(700);
    deepEqual(come(200), 900);
    grown = 230;
    scroll(980);                                              // to the end of what they pasted
    deepEqual(come(0), 980);
    scroll(0);                                                // they read above, with the field out of sight
    deepEqual(come(200), 0);
});
