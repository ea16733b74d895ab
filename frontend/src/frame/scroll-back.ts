import {nextFrame} from '../core/keyboard';

/// Scrolls a page to where the player left it. Some of it may still be on its way, and make it long enough only then: it
/// is waited for, until the player does something himself, or `ended` says that he has gone on.
export async function scrollBack(room: Element, top: number, ended: AbortController) {
    const stop = () => ended.abort();
    for (const act of ['wheel', 'pointerdown', 'keydown']) addEventListener(act, stop, ended);
    setTimeout(stop, 3000);
    do {
        room.scrollTop = top;
        await nextFrame();
    } while (room.scrollTop < top && !ended.signal.aborted);
    stop();
}
