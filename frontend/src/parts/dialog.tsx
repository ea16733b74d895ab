import type {ComponentChildren} from 'preact';
import {computed, effect, signal, type Signal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {rememberOpener} from '../core/keyboard';
import {page, path, topDialog} from '../core/route';
import {player} from '../core/state';
import {Button} from './button';
import {Refusal} from './refusal';
import {tell} from './toast';
import './dialog.css';

interface Open {
    number: number;
    title: string;
    body: ComponentChildren;
    /// Whose library it belongs to; nobody's on the sign-in page.
    player: string | null;
    /// The page over which it was asked.
    from: string;
    /// There it waits for the player, who has left it to mend something.
    waits: Signal<boolean>;
}

/// Each lies over those before it, which wait with all that was filled in. When a session ends, the player's wait until
/// he is back.
const open = signal<Open[]>([]);
const isHere = (one: Open): boolean => one.player === player.value && (!one.waits.value || isBack(one));
/// What was asked elsewhere since is answered first: it would lie below.
const isBack = ({number, from}: Open) => from === page.value
    && !open.value.some(one => one.number > number && one.from !== from && isHere(one));
const shown = computed(() => open.value.filter(isHere).at(-1));
/// A picture or film fills the window. It shows what is refused there by itself.
export const isFilled = signal(false);
/// Something lies over the page.
export const isCovered = computed(() => isFilled.value || !!shown.value);
/// Another one for each that shows.
export const numberOfShown = computed(() => shown.value?.number ?? 0);

/// What was asked on the sign-in page is no question any more once somebody is in.
effect(() => {
    if (player.value) open.value = open.peek().filter(one => one.player);
});

let asked = 0;

/// Shows a dialog over the page until it is closed, in place of the one that asked the same before.
export function ask(title: string, body: ComponentChildren) {
    const by = player.peek(), others = open.peek().filter(one => one.title !== title || one.player !== by);
    open.value = [...others, {number: ++asked, title, body, player: by, from: page.peek(), waits: signal(false)}];
}

/// For a question that comes after a wait, which begins now. It opens only if the player is still here by then, and not
/// busy with another dialog. Otherwise a message offers it.
export function prepareQuestion() {
    const from = path.peek();
    return (question: string, show: () => void) => {
        if (path.peek() === from && !isCovered.peek()) show();
        else tell(question, {word: 'Answer…', act: show});
    };
}

/// What a dialog did may have ended the session, and then it no longer shows.
export const closeDialog = () => close(shown.peek() ?? open.peek().at(-1));

/// For whoever has to go elsewhere first: all that is open here waits until he is back.
export const leaveForNow = () => open.peek().filter(isHere).forEach(({waits}) => (waits.value = true));

const remove = (done?: Open) => void (open.value = open.peek().filter(one => one !== done));

/// The element closes itself first: then whoever goes by the keyboard is back at what opened it.
function close(done?: Open) {
    if (done === shown.peek()) topDialog()?.close();
    remove(done);
}

/// For what takes a while: the player may have left the dialog by then, and be writing in another.
export function prepareClose() {
    const mine = shown.peek();
    return () => close(mine);
}

/// Does what a dialog is for, and then closes it. What waits for something first learns whether the player has closed
/// it since, and thought better of it.
export const thenClose = (act: (isOpen: () => boolean) => Promise<unknown>) => async () => {
    const mine = shown.peek();
    await act(() => !!mine && open.peek().includes(mine));
    close(mine);
};

/// Also shows what was refused. While a dialog is open nothing outside can be clicked, so that appears in it.
export const Dialog = () => (
    <>
        {open.value.map(one => <Frame key={one.number} one={one} isShown={one === shown.value} />)}
        {!isCovered.value && <Refusal />}
    </>
);

function Frame({one, isShown}: {one: Open; isShown: boolean}) {
    const {title, body} = one, isOpen = isHere(one);
    const frame = useRef<HTMLDialogElement>(null), isFilledIn = useRef(false), last = useRef<HTMLElement>(null);
    useLayoutEffect(() => {
        const dialog = frame.current!;
        if (!isOpen) return dialog.close();
        rememberOpener(dialog);
        dialog.showModal();
    }, [isOpen]);
    useLayoutEffect(() => void (isShown && last.current?.focus()), [isShown]);     // it may have had to wait
    /// Enter in a field does what the dialog is for, unless the field has a use for it. Escape takes a menu or refusal
    /// away first, which WebKit would close together with the dialog and all that was written.
    const entered = (event: KeyboardEvent) => {
        const {key, target} = event, floating = frame.current!.querySelector<HTMLElement>(':popover-open');
        if (key === 'Enter' && target instanceof HTMLInputElement && !event.defaultPrevented) {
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
        if (!isFilledIn.current) closeDialog();
    };
    return (
        <dialog ref={frame} class="dialog" aria-label={title} onKeyDown={entered}
            onClose={() => one === shown.value && !frame.current!.open && remove(one)}
            onFocusIn={event => (last.current = event.target as HTMLElement)}
            onInput={() => (isFilledIn.current = true)} onMouseDown={pressed}>
            <header>
                <h2>{title}</h2>
                <Button kind="quiet" icon="close" aria-label="Close" onClick={closeDialog} />
            </header>
            {body}
            {isShown && <Refusal leave={leaveForNow} />}
        </dialog>
    );
}

/// Asks before something that cannot be taken back.
export function confirm(
    title: string, text: ComponentChildren, word: string, act: (isOpen: () => boolean) => Promise<unknown>,
) {
    ask(title, (
        <>
            <p>{text}</p>
            <footer>
                <Button autofocus onClick={closeDialog}>Cancel</Button>
                <Button kind="danger" act={thenClose(act)}>{word}</Button>
            </footer>
        </>
    ));
}
