// A list that draws only what shows: thousands of games scroll like a few.
import type {ComponentChildren} from 'preact';
import {useSignal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';

interface Props<Item> {
    items: readonly Item[];
    keyOf: (item: Item) => string;
    /// The least width of a cell; 0 for one cell a row.
    least: number;
    gap: number;
    /// The height of a row whose cells have that width.
    heightOf: (width: number) => number;
    draw: (item: Item, at: number) => ComponentChildren;
    label: string;
}

interface Shown {
    first: number;
    end: number;
    columns: number;
    height: number;
}

/// Rows drawn beyond the edge on either side, so that a quick turn of the wheel finds them there.
const beyond = 3;

export function Window<Item>({items, keyOf, least, gap, heightOf, draw, label}: Props<Item>) {
    const list = useRef<HTMLDivElement>(null);
    const shown = useSignal<Shown>({first: 0, end: 0, columns: 1, height: 1});

    useLayoutEffect(() => {
        const element = list.current!, scroller = element.closest('.scroller')!;
        const measure = () => {
            const width = element.clientWidth;
            const columns = least ? Math.max(1, Math.floor((width + gap) / (least + gap))) : 1;
            const height = heightOf((width - gap * (columns - 1)) / columns) + gap;
            const above = scroller.getBoundingClientRect().top - element.getBoundingClientRect().top;
            const rows = Math.ceil(items.length / columns);
            const first = Math.max(0, Math.min(rows, Math.floor(above / height)) - beyond);
            const end = Math.min(rows, Math.ceil((above + scroller.clientHeight) / height) + beyond);
            const now = shown.peek();
            if (first !== now.first || end !== now.end || columns !== now.columns || height !== now.height)
                shown.value = {first, end: Math.max(first, end), columns, height};
        };
        measure();
        const sizes = new ResizeObserver(measure);
        sizes.observe(element);
        sizes.observe(scroller);
        scroller.addEventListener('scroll', measure, {passive: true});
        return () => {
            sizes.disconnect();
            scroller.removeEventListener('scroll', measure);
        };
    }, [items, least, gap]);

    const {first, end, columns, height} = shown.value;
    const rows = Math.ceil(items.length / columns);

    /// The arrow keys go from cell to cell, and the list follows.
    const steer = (event: KeyboardEvent) => {
        const steps: Record<string, number> = {ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns};
        const cell = (event.target as Element).closest<HTMLElement>('[data-at]');
        if (!cell || !(event.key in steps) || event.altKey || event.ctrlKey) return;
        const at = Number(cell.dataset.at) + steps[event.key];
        if (at < 0 || at >= items.length) return;
        event.preventDefault();
        const scroller = list.current!.closest('.scroller')!;
        const top = list.current!.getBoundingClientRect().top + Math.floor(at / columns) * height;
        const room = scroller.getBoundingClientRect();
        if (top < room.top + 16) scroller.scrollTop += top - room.top - 16;
        else if (top + height > room.bottom) scroller.scrollTop += top + height - room.bottom;
        requestAnimationFrame(() => {
            list.current?.querySelector<HTMLElement>(`[data-at="${at}"] a, [data-at="${at}"] button`)?.focus({preventScroll: true});
        });
    };

    return (
        <div ref={list} class="window" role="list" aria-label={label} onKeyDown={steer}
            style={{height: `${Math.max(0, rows * height - gap)}px`}}>
            <div class="window-rows" style={{
                gap: `${gap}px`, transform: `translateY(${first * height}px)`, gridAutoRows: `${height - gap}px`,
                gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
            }}>
                {items.slice(first * columns, end * columns).map((item, at) => (
                    <div key={keyOf(item)} class="window-cell" role="listitem" data-at={first * columns + at}>
                        {draw(item, first * columns + at)}
                    </div>
                ))}
            </div>
        </div>
    );
}
