// Where the player is: the part of the address behind "#". Links lead there, and "back" works as in any browser.
import {computed, signal} from '@preact/signals';

const read = () => decodeURI(location.hash.slice(1)) || '/';
export const path = signal(read());
export const place = computed(() => path.value.split('/')[1]);
export const place2 = computed(() => path.value.split('/')[2] ?? '');
/// What is filled in about something is a page of its own: whoever comes back from it goes on where they were.
const form = /^(\/[^/]*){2}\/(add|change|report)(?![^/])/;
/// The address without the part that only turns to another sheet of the same page.
const pageAt = (path: string) => (form.test(path) ? path : path.split('/', 3).join('/'));
export const page = computed(() => pageAt(path.value));

/// Whether the player looks at that page or sheet, or at a part of it.
export const isAt = (place: string) => `${path.peek()}/`.startsWith(`${place}/`);

export const go = (to: string) => void (location.hash = to);
/// "Back" then does not lead here again.
export const goInstead = (to: string) => location.replace(`#${to}`);

/// For what takes a while and turns the page then: whoever has gone elsewhere meanwhile stays there.
export function prepareTurn() {
    const from = page.peek();
    return (turn: () => void) => void (page.peek() === from && turn());
}

/// How far each page was scrolled when the player left it, and on which of its sheets. Another one opens at the top.
const scrolled = new Map<string, {sheet: string; top: number}>();

export const leaveAt = (top: number) => void scrolled.set(page.peek(), {sheet: path.peek(), top});
export function returnTo(): number {
    const last = scrolled.get(page.peek());
    return last?.sheet === path.peek() ? last.top : 0;
}

/// Counts links that led to where the player is already.
export const followed = signal(0);

/// For links from outside: they lead to what they name, not to where the player was on that page.
export function follow(to: string) {
    scrolled.delete(pageAt(to));
    if (to === path.peek()) ++followed.value;
    else go(to);
}

addEventListener('hashchange', () => (path.value = read()));

/// A page's own dialog comes before those that are asked over it, and of these the last one is on top.
export const topDialog = () => [...document.querySelectorAll<HTMLDialogElement>('dialog[open]')].at(-1);

/// What a dialog asks belongs to the page below it: "back" leaves only the dialog.
function turn(by: 1 | -1) {
    const dialog = topDialog();
    if (!dialog) history.go(by);
    else if (by < 0) dialog.close();
}

addEventListener('keydown', event => {
    if (event.altKey && event.key === 'ArrowLeft') turn(-1);
    if (event.altKey && event.key === 'ArrowRight') turn(1);
});
// A mouse's own buttons for it.
addEventListener('mouseup', event => {
    if (event.button === 3) turn(-1);
    if (event.button === 4) turn(1);
});
