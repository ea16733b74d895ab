import type {ComponentChildren} from 'preact';
import {computed, signal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {rememberOpener} from '../core/keyboard';
import {path} from '../core/route';
import {Button} from './button';
import {Refusal} from './refusal';
import {tell} from './toast';
import './dialog.css';

interface Open {
    number: number;
    title: string;
    body: ComponentChildren;
}

const open = signal<Open | null>(null);
export const isAsking = computed(() => !!open.value);

let asked = 0;

/// Shows a dialog over the page until it is closed; there is one at a time.
export function ask(title: string, body: ComponentChildren) {
    closeDialog();
    open.value = {number: ++asked, title, body};
}

/// For a question that comes after a wait, which begins now. It opens only if the player is still here by then, and
/// never in place of another dialog, whose text would be lost. Otherwise a message offers it.
export function prepareQuestion() {
    const from = path.peek();
    return (question: string, show: () => void) => {
        if (path.peek() === from && !isAsking.peek()) show();
        else tell(question, {word: 'Answer…', act: show});
    };
}

/// The element closes itself first: then whoever goes by the keyboard is back at what opened it.
export function closeDialog() {
    document.querySelector<HTMLDialogElement>('.dialog')?.close();
    open.value = null;
}

/// Also shows what was refused. While a dialog is open nothing outside can be clicked, so that appears in it.
export function Dialog() {
    const frame = useRef<HTMLDialogElement>(null), filledIn = useRef<Open>(null);
    const now = open.value;
    useLayoutEffect(() => {
        if (!now) return;
        rememberOpener(frame.current!);
        frame.current!.showModal();
    }, [now]);
    /// Enter in a field does what the dialog is for. Escape takes a menu or refusal away first, which WebKit would close
    /// together with the dialog and all that was written.
    const entered = (event: KeyboardEvent) => {
        const {key, target} = event, floating = frame.current!.querySelector<HTMLElement>(':popover-open');
        if (key === 'Enter' && target instanceof HTMLInputElement) {
            event.preventDefault();                           // it would also press what has the focus then
            frame.current!.querySelector<HTMLButtonElement>('footer .primary')?.click();
        }
        if (key !== 'Escape' || !floating) return;
        event.preventDefault();
        floating.hidePopover();
    };
    /// Only a press that begins outside leaves it: one that marks text may end there. Nor does it once something was
    /// filled in, which a stray click would throw away.
    const pressed = (event: MouseEvent) => {
        const {left, right, top, bottom} = frame.current!.getBoundingClientRect(), {clientX: x, clientY: y} = event;
        if (event.target !== frame.current || x >= left && x < right && y >= top && y < bottom) return;
        event.preventDefault();
        if (filledIn.current !== now) closeDialog();
    };
    if (!now) return <Refusal />;
    return (
        <dialog key={now.number} ref={frame} class="dialog" aria-label={now.title} onKeyDown={entered}
            onClose={() => open.value === now && closeDialog()}
            onInput={() => (filledIn.current = now)} onMouseDown={pressed}>
            <header>
                <h2>{now.title}</h2>
                <Button kind="quiet" icon="close" aria-label="Close" onClick={closeDialog} />
            </header>
            {now.body}
            <Refusal />
        </dialog>
    );
}

/// Asks before something that cannot be taken back.
export function confirm(title: string, text: ComponentChildren, word: string, act: () => Promise<unknown>) {
    const actAndClose = async () => {
        await act();
        closeDialog();
    };
    ask(title, (
        <>
            <p>{text}</p>
            <footer>
                <Button autofocus onClick={closeDialog}>Cancel</Button>
                <Button kind="danger" act={actAndClose}>{word}</Button>
            </footer>
        </>
    ));
}
