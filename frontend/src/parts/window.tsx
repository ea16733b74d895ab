// A list that draws only what shows: thousands of games scroll like a few.
import type {ComponentChildren} from 'preact';
import {useSignal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {keepEqual} from '../core/equal';
import './window.css';

interface Props<Item> {
    items: readonly Item[];
    /// The least width of a cell; 0 for one cell a row.
    least: number;
    /// The least room between them.
    gap: number;
    /// No more than so many rows; the items that do not fit stay away.
    most?: number;
    /// The height of a row whose cells have that width.
    heightOf: (width: number) => number;
    draw: (item: Item, at: number) => ComponentChildren;
    label: string;
}

interface Shown {
    first: number;
    end: number;
    columns: number;
    width: number;
    height: number;
    /// How far a column is from the next.
    step: number;
}

/// Rows drawn beyond the edge on either side, so that a quick turn of the wheel finds them there.
const beyond = 1;

const leftOf = (element: Element) => element.getBoundingClientRect().left;

/// Goes on in the list above or below, in the column that is nearest.
function focusNearest(from: Element, list?: Element) {
    const distance = (cell: Element) => Math.abs(leftOf(cell) - leftOf(from));
    const [nearest] = [...list?.querySelectorAll('[data-at]') ?? []].sort((a, b) => distance(a) - distance(b));
    nearest?.querySelector<HTMLElement>('a, button')?.focus();
}

const rowsOf = <Item,>({items, most = Infinity}: Props<Item>, columns: number) =>
    Math.min(most, Math.ceil(items.length / columns));

/// How the cells share the list's room, and which rows can be seen now.
function measure<Item>(list: Element, scroller: Element, props: Props<Item>): Shown {
    const {least, gap, heightOf} = props, room = list.clientWidth;
    const columns = least ? Math.max(1, Math.floor((room + gap) / (least + gap))) : 1;
    // Whole pixels, also for a cover's height: pictures that need no scaling scroll much faster.
    const width = least ? Math.floor((room - gap * (columns - 1)) / columns / 3) * 3 : room;
    const height = heightOf(width) + gap;
    const above = scroller.getBoundingClientRect().top - list.getBoundingClientRect().top;
    const rows = rowsOf(props, columns);
    const step = columns > 1 ? Math.floor((room - width) / (columns - 1)) : 0;
    const first = Math.max(0, Math.min(rows, Math.floor(above / height)) - beyond);
    const end = Math.min(rows, Math.ceil((above + scroller.clientHeight) / height) + beyond);
    return {first, end: Math.max(first, end), columns, width, height, step};
}

/// Scrolls until a row is in sight, with a little room around it.
function showRow(list: Element, scroller: Element, row: number, height: number) {
    const top = list.getBoundingClientRect().top + row * height, room = scroller.getBoundingClientRect();
    if (top < room.top + 16) scroller.scrollTop += top - room.top - 16;
    else if (top + height > room.bottom) scroller.scrollTop += top + height - room.bottom;
}

/// The arrow keys go from cell to cell, the page keys, Home and End further, and the list follows.
function steer(event: KeyboardEvent, list: Element, last: number, {columns, height}: Shown) {
    const cell = (event.target as Element).closest<HTMLElement>('[data-at]'), from = Number(cell?.dataset.at);
    const scroller = list.closest('.scroller')!, rowOf = (at: number) => Math.floor(at / columns);
    const inSight = Math.max(1, Math.floor(scroller.clientHeight / height)) * columns;
    const steps: Record<string, number> = {
        ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns,
        PageUp: -Math.min(from, inSight), PageDown: Math.min(last - from, inSight), Home: -from, End: last - from,
    };
    if (!cell || !steps[event.key] || event.altKey || event.ctrlKey) return;
    const to = from + steps[event.key], at = rowOf(from) === rowOf(last) ? to : Math.min(last, to);
    event.preventDefault();
    if (at < 0 || at > last) {
        const lists = [...scroller.querySelectorAll('.window')];
        return focusNearest(cell, lists[lists.indexOf(list) + Math.sign(steps[event.key])]);
    }
    showRow(list, scroller, rowOf(at), height);
    requestAnimationFrame(() => {
        list.querySelector<HTMLElement>(`[data-at="${at}"] :is(a, button)`)?.focus({preventScroll: true});
    });
}

export function Window<Item>(props: Props<Item>) {
    const {items, least, gap, draw, label} = props, list = useRef<HTMLDivElement>(null);
    const shown = useSignal<Shown>({first: 0, end: 0, columns: 1, width: 0, height: 1, step: 0});

    useLayoutEffect(() => {
        const element = list.current!, scroller = element.closest('.scroller')!;
        const look = () => void (shown.value = keepEqual(shown.peek(), measure(element, scroller, props)));
        look();
        const sizes = new ResizeObserver(look);
        sizes.observe(element);
        sizes.observe(scroller);
        scroller.addEventListener('scroll', look, {passive: true});
        return () => {
            sizes.disconnect();
            scroller.removeEventListener('scroll', look);
        };
    }, [items, least, gap]);

    const {first, end, columns, width, height, step} = shown.value, rows = rowsOf(props, columns);
    const last = Math.min(items.length, rows * columns) - 1;

    // Each cell has a place of its own, so that those which stay are not painted again; with another list they show
    // other games instead of making room for new cells.
    const placeOf = (at: number) => ({
        top: `${Math.floor(at / columns) * height}px`, height: `${height - gap}px`,
        left: `${(at % columns) * step}px`, width: `${width}px`,
    });

    return (
        <div ref={list} class="window" role="list" aria-label={label}
            onKeyDown={event => steer(event, event.currentTarget, last, shown.peek())}
            style={{height: `${Math.max(0, rows * height - gap)}px`}}>
            {items.slice(first * columns, end * columns).map((item, index) => {
                const at = first * columns + index;
                return (
                    <div key={at} class="window-cell" role="listitem" data-at={at} style={placeOf(at)}>
                        {draw(item, at)}
                    </div>
                );
            })}
        </div>
    );
}
