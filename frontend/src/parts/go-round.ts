// Tab goes round in the page, or in the dialog over it. By itself it would first lead out of the page, where nobody sees
// the focus. With Shift the key has no name on some systems, so it is told by its place.
import {topDialog} from '../core/route';

const isStop = (one: HTMLElement) => !one.matches(':disabled, [tabindex="-1"]') && one.checkVisibility();

addEventListener('keydown', event => {
    if (event.code !== 'Tab' || event.defaultPrevented) return;
    const room = topDialog() ?? document.body;
    const all = [...room.querySelectorAll<HTMLElement>('a[href], button, input, textarea, video, summary')];
    const first = all.find(isStop), last = all.findLast(isStop);
    const [from, to] = event.shiftKey ? [first, last] : [last, first];
    if (event.target !== from) return;
    event.preventDefault();
    to!.focus();
});
