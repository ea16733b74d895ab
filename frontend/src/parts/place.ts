/// Puts something that floats below what it belongs to, or above it: where the window has room, and where it may be.
export function placeBeside(shown: HTMLElement, beside: Element, mayBe: (room: DOMRect) => boolean = () => true) {
    const at = beside.getBoundingClientRect(), {width, height} = shown.getBoundingClientRect();
    const left = Math.max(8, Math.min(at.left, innerWidth - width - 12));
    const below = new DOMRect(left, at.bottom + 6, width, height);
    const above = new DOMRect(left, Math.max(8, at.top - height - 6), width, height);
    const places = below.bottom + 6 < innerHeight ? [below, above] : [above];
    const {top} = places.find(mayBe) ?? places[0];
    shown.style.left = `${left}px`;
    shown.style.top = `${top}px`;
}
