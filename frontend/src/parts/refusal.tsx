import {signal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import type {Remedy} from '../core/api';
import {refresh} from '../core/state';
import {placeBeside} from './place';
import './refusal.css';

/// What the core answered last, beside what the player had pressed.
const said = signal<{text: string; beside: Element; remedy?: Remedy} | null>(null);

/// Where what was pressed is gone by then, another place is near: what opened the menu, or the new page's main button.
export function say(button: Element, text: string, remedy?: Remedy) {
    const pressed = button.closest('.menu')?.previousElementSibling ?? button;
    said.value = {text, beside: pressed.isConnected ? pressed : document.querySelector('main .primary') ?? pressed, remedy};
}

/// The next try takes it back, and so does another page.
export const unsay = () => void (said.value = null);

/// No other control lies there, which the player may want to press next.
function isFree(room: DOMRect): boolean {
    return ![...document.querySelectorAll('button, input, select, textarea, main a')].some(one => {
        const {left, right, top, bottom} = one.getBoundingClientRect();
        return left < room.right && right > room.left && top < room.bottom && bottom > room.top;
    });
}

/// A click takes it away, also one on the refusal itself.
export function Refusal() {
    const bubble = useRef<HTMLDivElement>(null);
    const now = said.value;
    useLayoutEffect(() => {
        const shown = bubble.current;
        if (!now || !shown) return;
        shown.showPopover();
        placeBeside(shown, now.beside, isFree);
    }, [now]);
    const mend = ({act}: Remedy) =>
        act().then(() => refresh(), refusal => say(now!.beside, (refusal as Error).message));
    return now && (
        <div ref={bubble} class="refusal" role="alert" popover="auto"
            onClick={event => event.currentTarget.hidePopover()}
            onToggle={event => event.newState === 'closed' && unsay()}>
            {now.text}
            {now.remedy && (
                <button type="button" class="button plain" onClick={() => mend(now.remedy!)}>{now.remedy.label}</button>
            )}
        </div>
    );
}
