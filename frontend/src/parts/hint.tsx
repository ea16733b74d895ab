// What a button without words does, where a link leads, and the whole of a text that is cut: told when the pointer
// rests on it or the keyboard leads to it. Pressing ends it, so that it never covers what the button brought; the
// system's own tooltips stay until the pointer moves.
import {signal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {isByKeyboard} from '../core/keyboard';
import {placeBeside} from './place';
import './hint.css';

const shown = signal<{beside: Element; text: string} | null>(null);
let under: Element | null = null, rests = 0;

function hide() {
    clearTimeout(rests);
    shown.value = null;
}

/// One that leads out of the launcher, and does not show its address itself.
const linkAt = (target: Element) => {
    const link = target.closest<HTMLAnchorElement>('a[href^="http"]');
    return link?.textContent === link?.href ? null : link;
};

/// In a field the player moves along the text.
const isCut = (one: Element) => one.scrollWidth > one.clientWidth && !one.matches('input')
    && getComputedStyle(one).textOverflow === 'ellipsis';

/// What the keyboard leads to holds its texts at any depth. The pointer rests on them.
const partsOf = (target: Element) => (target.matches('a, button') ? target.querySelectorAll('*') : target.children);

function reach({target}: Event) {
    if (!(target instanceof Element)) return;
    const cut = [target, ...partsOf(target)].find(isCut), link = linkAt(target);
    const beside = target.closest('[data-hint]') ?? cut ?? link;
    if (beside === under) return;
    under = beside;
    hide();
    if (!beside) return;
    rests = setTimeout(() => {
        if (!beside.isConnected || document.querySelector('.menu:popover-open')) return;
        const text = beside === link ? link.href : beside.textContent;
        shown.value = {beside, text: beside.getAttribute('data-hint') ?? text};
    }, 500);
}

addEventListener('pointerover', reach);
addEventListener('focusin', event => isByKeyboard() && reach(event));
for (const event of ['pointerdown', 'keydown', 'wheel', 'blur'])
    addEventListener(event, hide, {capture: true, passive: true});

export function Hint() {
    const bubble = useRef<HTMLDivElement>(null), now = shown.value;
    useLayoutEffect(() => {
        if (!now) return;
        bubble.current!.showPopover();
        placeBeside(bubble.current!, now.beside);
    }, [now]);
    return now && <div ref={bubble} class="hint" popover="manual" aria-hidden="true">{now.text}</div>;
}
