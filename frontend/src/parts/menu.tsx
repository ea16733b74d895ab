import type {ComponentChildren, TargetedKeyboardEvent, TargetedToggleEvent} from 'preact';
import {useSignal} from '@preact/signals';
import {useId, useLayoutEffect, useRef} from 'preact/hooks';
import {hideWhenLeft, rowFor} from '../core/keyboard';
import {folded} from '../core/words';
import {Button} from './button';
import type {IconName} from './icon';
import {placeBeside} from './place';
import './menu.css';

interface ListProps {
    id?: string;
    label: string;
    /// Of a list from which the player picks one.
    role?: 'listbox';
    /// Those of a long list are drawn only while it is open.
    children: ComponentChildren | (() => ComponentChildren);
}

const rowsOf = (list: Element) => [...list.querySelectorAll<HTMLElement>('button:not(:disabled), a')];

let letters = '', lastAt = 0;

/// The text in a list to which typing leads: letters count together as long as each comes within a second, and the same
/// one again and again goes from text to text. `at` is where the player is, -1 for none.
export function typedTo(key: string, time: number, texts: string[], at: number): number {
    const isFirst = time - lastAt > 1000;
    if (key.length > 1 || isFirst && !folded(key).trim()) return -1;            // the space bar presses a button
    letters = folded(isFirst ? key : letters + key);
    lastAt = time;
    const isSame = letters === letters[0].repeat(letters.length), wanted = isSame ? letters[0] : letters;
    const from = isSame ? at + 1 : Math.max(at, 0), rows = texts.map((_, step) => (from + step) % texts.length);
    return rows.find(row => folded(texts[row]).startsWith(wanted)) ?? -1;
}

/// Letters go to the text that begins with them.
function rowNamed({key, timeStamp}: KeyboardEvent, rows: HTMLElement[]): HTMLElement | undefined {
    const at = rows.indexOf(document.activeElement as HTMLElement);
    return rows[typedTo(key, timeStamp, rows.map(row => row.textContent), at)];
}

/// Opens beside the element before it. Escape, a click elsewhere or a choice closes it.
export function MenuList({id, label, role, children}: ListProps) {
    const list = useRef<HTMLDivElement>(null), sized = useRef<ResizeObserver>(null), isOpen = useSignal(false);
    const place = (event: TargetedToggleEvent<HTMLDivElement>) => {
        sized.current?.disconnect();
        isOpen.value = event.newState === 'open';
        if (!isOpen.value) return;
        const put = () => placeBeside(list.current!, list.current!.previousElementSibling!);
        put();
        sized.current = new ResizeObserver(put);              // some rows come a moment later
        sized.current.observe(list.current!);
        (list.current!.querySelector<HTMLElement>('[aria-selected=true]') ?? rowsOf(list.current!)[0])?.focus();
    };
    useLayoutEffect(() => () => sized.current?.disconnect(), []);                   // the page may go below it
    const steer = (event: TargetedKeyboardEvent<HTMLDivElement>) => {
        const rows = rowsOf(list.current!);
        const next = !event.ctrlKey && !event.altKey && (rowFor(event.key, rows) ?? rowNamed(event, rows));
        if (!next) return;
        event.preventDefault();
        next.focus();
    };
    /// Closed before the choice acts: a dialog that it opens then leads back to the button.
    const choose = (event: MouseEvent) => {
        if ((event.target as Element).closest('button, a')) list.current!.hidePopover();
    };
    return (
        <div ref={list} id={id} popover="auto" class="menu" role={role} aria-label={label} onToggle={place}
            onBeforeToggle={event => event.newState === 'open' && (isOpen.value = true)} onKeyDown={steer}
            onClickCapture={choose} onFocusOut={hideWhenLeft}>
            {typeof children === 'function' ? isOpen.value && children() : children}
        </div>
    );
}

interface Props {
    label: string;
    icon?: IconName;
    kind?: 'plain' | 'quiet' | 'primary';
    /// What the button shows; without it only its icon.
    shown?: ComponentChildren;
    /// It opens at once where the player has pointed, and has no button.
    at?: {x: number; y: number};
    children: ComponentChildren;
}

/// A button that opens a list of further ones.
export function Menu({label, icon, kind = 'quiet', shown, at, children}: Props) {
    const id = useId();
    useLayoutEffect(() => {
        if (at) document.getElementById(id)!.showPopover();
    }, [at]);
    return (
        <>
            {at ? <i class="pointed" style={{left: `${at.x}px`, top: `${at.y}px`}} /> : (
                <Button kind={kind} icon={icon} popovertarget={id} aria-label={shown ? undefined : label}
                    title={shown ? undefined : label}>
                    {shown}
                </Button>
            )}
            <MenuList id={id} label={label}>{children}</MenuList>
        </>
    );
}
