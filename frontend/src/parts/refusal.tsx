import {signal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';

/// What the core answered last, beside what the player had pressed.
const said = signal<{text: string; beside: Element} | null>(null);

/// A menu is closed by then; what opened it still stands.
export const say = (button: Element, text: string) =>
    void (said.value = {text, beside: button.closest('.menu')?.previousElementSibling ?? button});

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
