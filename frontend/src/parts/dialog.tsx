import type {ComponentChildren} from 'preact';
import {signal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {Button} from './button';
import './dialog.css';

interface Open {
    title: string;
    body: ComponentChildren;
}

const open = signal<Open | null>(null);

/// Shows a dialog over the page until it is closed; there is one at a time.
export const ask = (title: string, body: ComponentChildren) => void (open.value = {title, body});
export const closeDialog = () => void (open.value = null);

export function Dialog() {
    const frame = useRef<HTMLDialogElement>(null);
    const now = open.value;
    useLayoutEffect(() => {
        if (now) frame.current!.showModal();
    }, [now]);
    /// Enter in a field does what the dialog is for.
    const entered = ({key, target}: KeyboardEvent) => {
        if (key === 'Enter' && target instanceof HTMLInputElement)
            frame.current!.querySelector<HTMLButtonElement>('footer .primary')?.click();
    };
    return now && (
        <dialog ref={frame} class="dialog" aria-label={now.title} onClose={closeDialog} onKeyDown={entered}
            onClick={event => event.target === frame.current && closeDialog()}>
            <header>
                <h2>{now.title}</h2>
                <Button kind="quiet" icon="close" aria-label="Close" onClick={closeDialog} />
            </header>
            {now.body}
        </dialog>
    );
}

/// Asks before something that cannot be taken back.
export function confirm(title: string, text: string, word: string, act: () => Promise<unknown>) {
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
