// Many people double-click everything. The second click counts only where it does what the first one did: neither on
// the button that has come to its place ("Stop" where "Play" was) nor beside the dialog that the first one opened.
// Quick clicks on one arrow all count, and so does every key: those are no second clicks.
interface Pressed {
    control: Element;
    does: string;
}

function pressedBy({target}: Event): Pressed | null {
    const control = (target as Element).closest?.<HTMLButtonElement>('button, a, label, dialog');
    if (!control) return null;
    const opened = control.popoverTargetElement?.matches(':popover-open');
    return {control, does: `${control.ariaLabel} ${control.textContent} ${opened}`};
}

let first: Pressed | null = null;

function judge(event: MouseEvent) {
    const now = pressedBy(event);
    if (event.type === 'mousedown' && (event.detail < 2 || !first)) first = now;
    if (event.detail < 2 || !first || now?.control === first.control && now.does === first.does) return;
    event.preventDefault();                                   // the focus stays where the first click has led it
    event.stopPropagation();
}

addEventListener('mousedown', judge, true);
addEventListener('click', judge, true);

export {};
