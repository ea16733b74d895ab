import {signal} from '@preact/signals';
import {useEffect, useLayoutEffect, useRef} from 'preact/hooks';
import type {Refusal as Refused, Remedy} from '../core/api';
import {page} from '../core/route';
import {player, refresh, titleOfGame} from '../core/state';
import {joined} from '../core/words';
import {explained} from './advice';
import {placeBelow, placeBeside} from './place';
import {tell} from './toast';
import './refusal.css';

interface Said {
    text: string;
    remedy?: Remedy;
}

/// What the core answered last, beside what the player had pressed.
const said = signal<Said & {beside: Element} | null>(null);

/// The next try takes it back, and so does another page.
export const unsay = () => void (said.value = null);

/// For what has no place beside anything.
const announce = ({text, remedy}: Said) => tell(text, remedy && {word: remedy.label, act: remedy.act});

/// The page's main button, unless it is scrolled away.
function mainButton() {
    const main = document.querySelector('main'), button = main?.querySelector('.primary');
    return button && button.getBoundingClientRect().top >= main!.getBoundingClientRect().top && button;
}

/// Does what the player asks for at a control. A refusal appears there, or beside what opened the menu that it is in.
/// Where that is gone by then, the first button of its group stands for it, else the page's main button; without them, or
/// on another page, the refusal is a message. Nobody is told it once the player has signed out.
export async function attempt(control: Element, act: () => unknown, from = page.peek()): Promise<void> {
    const pressed = control.closest('.menu')?.previousElementSibling ?? control, by = player.peek();
    const group = pressed.closest('[role=group]');
    unsay();
    try {
        await act();
    } catch (refusal) {
        if (player.peek() !== by) return;
        const {message: text, remedy, gameId} = await explained(refusal as Refused);
        const beside = pressed.isConnected ? pressed
            : group?.isConnected && group.querySelector('button') || page.peek() === from && mainButton();
        if (beside) said.value = {text, beside, remedy};
        else announce({text: joined(': ', gameId && titleOfGame.value(gameId), text), remedy});
        const asked = control.closest('dialog')?.querySelector<HTMLInputElement>('input[autofocus]');
        if (asked?.value === '') asked.focus();               // most likely that is what was missed
    }
}

/// What the player may want to press next, and what they read.
const controls = 'button, input, select, textarea, a', texts = 'h1, h2, h3, p, small, dt, dd, label';

/// Where it is. A text is where its lines are, which may end long before it does.
function roomsOf(one: Element): Iterable<DOMRect> {
    if (!one.matches(texts)) return [one.getBoundingClientRect()];
    const lines = new Range();
    lines.selectNodeContents(one);
    return lines.getClientRects();
}

function numberOf(kind: string) {
    const rooms = [...document.querySelectorAll(kind)].flatMap(one => [...roomsOf(one)]);
    return (room: DOMRect) => rooms.filter(({left, right, top, bottom}) =>
        left < room.right && right > room.left && top < room.bottom && bottom > room.top).length;
}

/// A click takes it away, also one on the refusal itself. It follows what it stands beside when the page changes. Where
/// that goes by itself, it can still be read as a message; a dialog takes it along. `leave` makes way for another page.
export function Refusal({leave}: {leave?: () => void}) {
    const bubble = useRef<HTMLDivElement>(null), now = said.value;
    useEffect(() => unsay, []);
    useLayoutEffect(() => {
        const shown = bubble.current;
        if (!now || !shown) return;
        shown.showPopover();
        let top: number, giveBack: (() => void) | null | undefined;
        const place = () => {
            giveBack?.();
            ({top} = now.beside.getBoundingClientRect());
            const isFree = placeBeside(shown, now.beside, numberOf(controls), numberOf(texts));
            const head = isFree ? null : now.beside.closest<HTMLElement>('.page > header');
            giveBack = head && placeBelow(shown, now.beside, head);
        };
        place();
        const changes = new MutationObserver(() => {
            if (said.peek() !== now) return;
            if (!now.beside.isConnected) {
                unsay();
                if (!now.beside.closest('dialog')) announce(now);
                return;
            }
            const {top: latest} = now.beside.getBoundingClientRect(), isInView = latest > 0 && latest < innerHeight;
            if (latest !== top && isInView) place();
        });
        changes.observe(document.body, {childList: true, subtree: true});
        return () => {
            changes.disconnect();
            giveBack?.();
        };
    }, [now]);
    const mend = ({act, isElsewhere}: Remedy) => attempt(now!.beside, async () => {
        if (isElsewhere) leave?.();
        await act();
        await refresh();
    });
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
