// Parts of a page come late, and new ones come in above what the player looks at.

/// Keeps the field that the player writes in where they see it, whatever changes around it, and so what `show` leads
/// to, until they go on.
export function keepStill(page: Element) {
    const room = page.closest('.scroller')!, ended = new AbortController();
    let shown: Element | null = null, still: Element | null = null, top = 0, scrolledTo = 0;
    const look = () => {
        const field = document.activeElement;
        still = field?.matches('textarea') && page.contains(field) ? field : shown;
        top = still?.getBoundingClientRect().top ?? 0;
        scrolledTo = room.scrollTop;
    };
    /// By the player, or to where they write. Of a scroll from here the event comes a little later, when more may have
    /// come in above: that is still to be made up for.
    const scrolled = () => void (room.scrollTop !== scrolledTo && look());
    const change = new ResizeObserver(() => {
        const one = still, before = top;
        look();
        if (!one || one !== still || before > innerHeight) return;
        room.scrollTop += top - before;
        look();
    });
    const goOn = () => {
        shown = null;
        look();
    };
    change.observe(page);
    room.addEventListener('scroll', scrolled, ended);
    room.addEventListener('focusin', look, ended);
    for (const act of ['wheel', 'pointerdown', 'keydown']) addEventListener(act, goOn, ended);
    return {
        show(part: Element) {
            part.scrollIntoView({block: 'center'});
            shown = part;
            look();
        },
        end() {
            change.disconnect();
            ended.abort();
        },
    };
}
