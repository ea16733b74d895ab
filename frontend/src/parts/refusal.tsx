import {signal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import './refusal.css';

/// What the core answered last, beside what the player had pressed.
const said = signal<{text: string; beside: Element} | null>(null);

/// Where what was pressed is gone by then, another place is near: what opened the menu, or the new page's main button.
export function say(button: Element, text: string) {
    const pressed = button.closest('.menu')?.previousElementSibling ?? button;
    said.value = {text, beside: pressed.isConnected ? pressed : document.querySelector('main .primary') ?? pressed};
}

export function Refusal() {
    const bubble = useRef<HTMLDivElement>(null);
    const now = said.value;
    useLayoutEffect(() => {
        const shown = bubble.current;
        if (!now || !shown) return;
        shown.showPopover();
        const at = now.beside.getBoundingClientRect(), own = shown.getBoundingClientRect();
        const fitsBelow = at.bottom + own.height + 12 < innerHeight;
        shown.style.left = `${Math.min(at.left, innerWidth - own.width - 12)}px`;
        shown.style.top = `${fitsBelow ? at.bottom + 8 : at.top - own.height - 8}px`;
    }, [now]);
    return now && (
        <div ref={bubble} class="refusal" role="alert" popover="auto"
            onToggle={event => event.newState === 'closed' && (said.value = null)}>
            {now.text}
        </div>
    );
}
