/// Puts something that floats below what it belongs to, above it or beside it: where the window has room, and where it
/// may be.
export function placeBeside(shown: HTMLElement, beside: Element, mayBe: (room: DOMRect) => boolean = () => true) {
    const at = beside.getBoundingClientRect(), {width, height} = shown.getBoundingClientRect();
    const x = Math.max(8, Math.min(at.left, innerWidth - width - 12));
    const y = Math.max(8, Math.min(at.top + (at.height - height) / 2, innerHeight - height - 12));
    const places = [[x, at.bottom + 6], [x, at.top - height - 6], [at.left - width - 6, y], [at.right + 6, y]]
        .map(([left, top]) => new DOMRect(left, top, width, height))
        .filter(({left, top, right, bottom}) =>
            left >= 8 && top >= 8 && right < innerWidth && bottom < innerHeight - 6);
    const {left, top} = places.find(mayBe) ?? places[0] ?? {left: x, top: 8};
    shown.style.left = `${left}px`;
    shown.style.top = `${top}px`;
}
