// Whoever goes by the keyboard sees where they are, and always has a place to go on from.
import type {TargetedFocusEvent} from 'preact';

const {classList} = document.documentElement;
addEventListener('keydown', () => classList.add('by-keyboard'), true);
addEventListener('pointerdown', () => classList.remove('by-keyboard'), true);

export const isByKeyboard = () => classList.contains('by-keyboard');
export const isTyping = () => !!document.activeElement?.matches('input, textarea, select');

/// The key, or the letter that stands in its place on a Latin keyboard while a layout of another script is on:
/// shortcuts are named by that. Vowels can be marks there. A sign stays one, since Latin layouts have some where others
/// have letters, but for the one that Hebrew has in the place of W.
export const latinKey = ({key, code}: KeyboardEvent) => {
    const isOther = /^(?!\p{Script=Latin})[\p{L}\p{M}]$/u.test(key) || code === 'KeyW' && key === '\'';
    return isOther && /^Key([A-Z])$/.exec(code)?.[1].toLowerCase() || key;
};

/// Escape with nothing smaller to close: no dialog or menu is open, and nobody else took the key.
export const isFreeEscape = ({key, defaultPrevented}: KeyboardEvent) => key === 'Escape' && !defaultPrevented
    && !document.querySelector(':modal, [popover=auto]:popover-open');

/// For what floats above the page: Tab leads on behind its last button, to something that it may cover.
export function hideWhenLeft({currentTarget: floating, relatedTarget: next}: TargetedFocusEvent<HTMLElement>) {
    if (next && isByKeyboard() && !floating.contains(next as Node)) floating.hidePopover();
}

/// The row that a key leads to from the one with the focus; from none to the first or the last. The arrows go round.
export function rowFor(key: string, rows: HTMLElement[]): HTMLElement | undefined {
    const at = rows.indexOf(document.activeElement as HTMLElement);
    switch (key) {
        case 'ArrowDown': return rows[(at + 1) % rows.length];
        case 'ArrowUp': return rows.at(Math.max(at, 0) - 1);
        case 'Home': return rows[0];
        case 'End': return rows.at(-1);
    }
}

export const nextFrame = () => new Promise(requestAnimationFrame);

/// What had the focus when a dialog took it.
const openers = new WeakMap<Element, Element>();

export const rememberOpener = (dialog: Element) => void openers.set(dialog, document.activeElement!);

/// What an element lies in; a dialog in the page that it was opened from, or in the one that is there by now.
function around(one: Element): Element | null {
    const opener = openers.get(one);
    if (opener?.isConnected) return opener.parentElement;
    return opener ? document.querySelector('main') ?? document.body : one.parentElement;
}

/// For a button that may be gone or closed once its work is done: the next Tab then leads to what took its place, such
/// as the next row of a list. Whoever pressed it by a key of its own goes on where they are.
export function placeOf(pressed: HTMLElement) {
    const focused = document.activeElement as HTMLElement, button = focused === document.body ? pressed : focused;
    const parents: Element[] = [];
    for (let at = around(button); at; at = around(at)) parents.push(at);
    const places = parents.map((one, at) => [...one.children].indexOf(parents[at - 1]));
    const isUsable = () => button.isConnected && !button.matches(':disabled');
    return async () => {
        const {hash} = location, end = Date.now() + 3000;    // what it did may show only with the next news of the core
        do await nextFrame();
        while (isUsable() && document.activeElement === button && Date.now() < end);
        const at = document.activeElement;
        if (location.hash !== hash || at !== button && at !== document.body) return;
        if (isUsable()) return isByKeyboard() ? button.focus({preventScroll: true}) : undefined;
        const near = parents.findIndex(one => one.isConnected), left = parents[near];
        const next = (left.children[places[near]] ?? left) as HTMLElement;
        next.tabIndex = -1;
        next.focus({preventScroll: true});
    };
}
