import {computed, effect, signal, useSignal} from '@preact/signals';
import {useEffect, useLayoutEffect, useRef} from 'preact/hooks';
import {isFreeEscape, isTyping, latinKey} from '../core/keyboard';
import {Button} from './button';
import {isCovered, numberOfShown} from './dialog';
import {dismiss, told, type Told} from './toast';
import './toasts.css';

/// What happens behind a game waits until the player is back to read it.
const isRead = signal(document.hasFocus());
addEventListener('focus', () => (isRead.value = true));
addEventListener('blur', () => (isRead.value = false));

/// When what can be clicked here last moved, came into view or went. A message that is told again stays where it is.
let movedAt = 0;
const whatShows = computed(() => `${isCovered.value} ${told.value.map(({text}) => text).join('\n')}`);
effect(() => void (whatShows.value, movedAt = performance.now()));

/// A click right after that was meant for what lay there before, and so was the second one of a double click that began
/// then. Keys know no places.
const takeOnlyMeant = (event: MouseEvent) => {
    const isEarly = event.detail > 0 && performance.now() - movedAt < 500;
    if (isEarly || event.detail === 2) event.stopImmediatePropagation();
};

function Message({one}: {one: Told}) {
    const {text, offer, stay} = one, isHeld = useSignal(false);
    const stays = isHeld.value || !isRead.value;
    useEffect(() => {
        if (stays) return;
        const ends = setTimeout(() => dismiss(one), Math.max(stay, text.length * 60));
        return () => clearTimeout(ends);
    }, [one, stays]);
    const isTaken = offer?.isTaken?.();
    useLayoutEffect(() => void (isTaken && dismiss(one)), [isTaken]);
    const hold = () => void (isHeld.value = true), letGo = () => void (isHeld.value = false);
    const take = async () => {
        await offer!.act();
        dismiss(one);
    };
    return (
        <div onPointerEnter={hold} onPointerLeave={letGo} onFocusIn={hold} onFocusOut={letGo}>
            <span>{text}</span>
            {offer && <Button act={take} onClickCapture={takeOnlyMeant}>{offer.word}</Button>}
            <Button kind="quiet" icon="close" aria-label="Dismiss" onClick={() => dismiss(one)} />
        </div>
    );
}

/// Whoever goes by the keyboard would have to pass the whole page to a way back that is gone after some seconds.
addEventListener('keydown', event => {
    if (latinKey(event).toLowerCase() !== 'z' || !event.ctrlKey || event.shiftKey || isTyping()) return;
    const offers = [...document.querySelectorAll<HTMLElement>('.toasts button')];
    offers.findLast(({textContent}) => textContent === 'Undo')?.click();
});

/// In a low window they may cover what is to be pressed next. Escape takes the last one away, when it has nothing else
/// to close.
addEventListener('keydown', event => {
    const isInField = (event.target as Element).matches?.('input, textarea'); // which may just have let go of the focus
    if (isInField || !isFreeEscape(event)) return;
    const last = told.peek().at(-1);
    if (last) dismiss(last);
});

/// They can be read beside a dialog too, away from its buttons. What offers something waits until that can be clicked,
/// and has its time from then on.
export function Toasts() {
    const list = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => {
        list.current!.showPopover();
        return () => list.current?.hidePopover();
    }, [numberOfShown.value, isCovered.value]);
    return (
        <div ref={list} class={`toasts ${isCovered.value ? 'aside' : ''}`} role="log" aria-label="Messages"
            popover="manual">
            {told.value.filter(({offer}) => !offer || !isCovered.value)
                .map(one => <Message key={one.text} one={one} />)}
        </div>
    );
}
