// What a button without words does: told when the pointer rests on it or the keyboard leads to it. Pressing ends it, so
// that it never covers what the button brought; the system's own tooltips stay until the pointer moves.
import {signal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {isByKeyboard} from '../core/keyboard';
import {placeBeside} from './place';
import './hint.css';

const shown = signal<HTMLElement | null>(null);
let under: Element | null = null, rests = 0;

function hide() {
    clearTimeout(rests);
    shown.value = null;
}

function reach({target}: Event) {
    const button = target instanceof Element ? target.closest<HTMLElement>('[data-hint]') : null;
    if (button === under) return;
    under = button;
    hide();
    const tell = () => {
        if (button!.isConnected && !document.querySelector('.menu:popover-open')) shown.value = button;
    };
    if (button) rests = setTimeout(tell, 500);
}

addEventListener('pointerover', reach);
addEventListener('focusin', event => isByKeyboard() && reach(event));
for (const event of ['pointerdown', 'keydown', 'wheel', 'blur'])
    addEventListener(event, hide, {capture: true, passive: true});

export function Hint() {
    const bubble = useRef<HTMLDivElement>(null), button = shown.value;
    useLayoutEffect(() => {
        if (!button) return;
        bubble.current!.showPopover();
        placeBeside(bubble.current!, button);
    }, [button]);
    return button && <div ref={bubble} class="hint" popover="manual" aria-hidden="true">{button.dataset.hint}</div>;
}
