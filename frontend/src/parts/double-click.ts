// Many people double-click everything. The second click counts only where it does what the first one did: neither on
// the button that has come to its place ("Stop" where "Play" was) nor beside the dialog that the first one opened.
// Quick clicks on one arrow all count.

/// What systems take for a double click. Ours counts itself: some desktops end it sooner than many people click.
const span = 500, distance = 5;

interface Press {
    control: Element;
    does: string;
    event: MouseEvent;
}

function pressBy(event: MouseEvent): Press | null {
    const control = (event.target as Element).closest?.<HTMLButtonElement>('button, a, label, dialog');
    if (!control) return null;
    const isOpen = control.popoverTargetElement?.matches(':popover-open');
    return {control, does: `${control.ariaLabel} ${control.textContent} ${isOpen}`, event};
}

const isSoonAfter = (one: MouseEvent, next: MouseEvent) => next.timeStamp - one.timeStamp < span
    && Math.hypot(next.clientX - one.clientX, next.clientY - one.clientY) < distance;

let first: Press | null = null, isSecond = false;

function judge(event: MouseEvent) {
    if (event.detail === 0) return;                           // pressed by a key
    const now = pressBy(event);
    if (event.type === 'mousedown') {
        isSecond = !!first && isSoonAfter(first.event, event);
        if (!isSecond) first = now;
    }
    if (!isSecond) return;
    const isSame = now?.control === first!.control && now.does === first!.does;
    // The focus stays where the first click has led it.
    if (!isSame || event.type === 'mousedown' && now.control.matches('button, a')) event.preventDefault();
    if (!isSame) event.stopPropagation();
}

addEventListener('mousedown', judge, true);
addEventListener('click', judge, true);

export {};
