import {signal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {placeBeside} from './place';
import './refusal.css';

/// What the core answered last, beside what the player had pressed.
const said = signal<{text: string; beside: Element} | null>(null);

/// Where what was pressed is gone by then, another place is near: what opened the menu, or the new page's main button.
export function say(button: Element, text: string) {
    const pressed = button.closest('.menu')?.previousElementSibling ?? button;
    said.value = {text, beside: pressed.isConnected ? pressed : document.querySelector('main .primary') ?? pressed};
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
    return now && (
        <div ref={bubble} class="refusal" role="alert" popover="auto"
            onClick={event => event.currentTarget.hidePopover()}
            onToggle={event => event.newState === 'closed' && unsay()}>
            {now.text}
        </div>
    );
}
