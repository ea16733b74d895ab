import type {ComponentChildren, TargetedKeyboardEvent, TargetedToggleEvent} from 'preact';
import {useId, useRef} from 'preact/hooks';
import {Button} from './button';
import type {IconName} from './icon';
import {placeBeside} from './place';
import './menu.css';

interface Props {
    label: string;
    icon?: IconName;
    kind?: 'plain' | 'quiet' | 'primary';
    /// What the button shows; without it only its icon.
    shown?: ComponentChildren;
    children: ComponentChildren;
}

/// A button that opens a list of further ones. Escape, a click elsewhere or a choice closes it.
export function Menu({label, icon, kind = 'quiet', shown, children}: Props) {
    const list = useRef<HTMLDivElement>(null), sized = useRef<ResizeObserver>(null), id = useId();
    const place = (event: TargetedToggleEvent<HTMLDivElement>) => {
        sized.current?.disconnect();
        if (event.newState !== 'open') return;
        const put = () => placeBeside(list.current!, list.current!.previousElementSibling!);
        put();
        sized.current = new ResizeObserver(put);              // some rows come a moment later
        sized.current.observe(list.current!);
        list.current!.querySelector<HTMLElement>('button:not(:disabled), input, a')?.focus();
    };
    const steer = (event: TargetedKeyboardEvent<HTMLDivElement>) => {
        const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0;
        if (!step) return;
        event.preventDefault();
        const all = [...list.current!.querySelectorAll<HTMLElement>('button:not(:disabled), a')];
        all.at((all.indexOf(document.activeElement as HTMLElement) + step) % all.length)?.focus();
    };
    /// Closed before the choice acts: a dialog that it opens then leads back to the button.
    const choose = (event: MouseEvent) => {
        if ((event.target as Element).closest('button, a')) list.current!.hidePopover();
    };
    return (
        <>
            <Button kind={kind} icon={icon} popovertarget={id} aria-label={shown ? undefined : label}
                title={shown ? undefined : label}>
                {shown}
            </Button>
            <div ref={list} id={id} popover="auto" class="menu" aria-label={label} onToggle={place} onKeyDown={steer}
                onClickCapture={choose}>
                {children}
            </div>
        </>
    );
}
