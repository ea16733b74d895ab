/// How much of a kind lies there.
type Count = (room: DOMRect) => number;

/// From the same edge, as far as the window has room.
const leftBelow = (beside: Element, width: number) =>
    Math.max(8, Math.min(beside.getBoundingClientRect().left, innerWidth - width - 12));

/// Puts something that floats below what it belongs to, above it or beside the row of buttons that it is in: where the
/// window has room, and where it covers the least, most of all of the first kind. Answers whether it covers nothing.
export function placeBeside(shown: HTMLElement, beside: Element, ...kinds: Count[]): boolean {
    const at = beside.getBoundingClientRect(), {width, height} = shown.getBoundingClientRect();
    const buttons = beside.closest('.buttons')?.querySelectorAll(':scope > :not([popover])') ?? [beside];
    const row = Array.from(buttons, one => one.getBoundingClientRect());
    const x = leftBelow(beside, width);
    const y = Math.max(8, Math.min(at.top + (at.height - height) / 2, innerHeight - height - 12));
    const right = Math.max(...row.map(one => one.right)) + 6, left = Math.min(...row.map(one => one.left)) - width - 6;
    const page = beside.closest('main')?.getBoundingClientRect().left ?? 0;
    const places = [[x, at.bottom + 6], [x, at.top - height - 6], [right, y], ...left < page ? [] : [[left, y]]]
        .map(([left, top]) => new DOMRect(left, top, width, height))
        .filter(({left, top, right, bottom}) =>
            left >= 8 && top >= 8 && right < innerWidth && bottom < innerHeight - 6);
    const covered = places.map(place => kinds.reduce((sum, count) => sum * 1000 + count(place), 0));
    const least = Math.min(...covered), place = places[covered.indexOf(least)] ?? {left: x, top: 8};
    shown.style.left = `${place.left}px`;
    shown.style.top = `${place.top}px`;
    return least === 0;
}

/// Puts it below what it belongs to and the whole head of a page, where the window has room. What follows makes room for
/// it and moves down, but nothing in the head does. Answers how that ends.
export function placeBelow(shown: HTMLElement, beside: Element, head: HTMLElement): (() => void) | undefined {
    const gap = 12, height = shown.offsetHeight + gap, {bottom} = head.getBoundingClientRect();
    if (bottom + height > innerHeight - gap) return undefined;
    shown.style.left = `${leftBelow(beside, shown.offsetWidth)}px`;
    shown.style.top = `${bottom + gap}px`;
    head.style.marginBottom = `${height}px`;
    return () => void (head.style.marginBottom = '');
}
