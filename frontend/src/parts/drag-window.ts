import {invoke} from '../core/api';

/// A press that moves drags the window; a press that stays may become a double click, which maximises it.
const dragDistance = 3;

/// No control, so that a press there may drag the window.
export const isFree = (event: Event) => !(event.target as Element).closest('button, input, a, [popover]');

export function startDragging(down: PointerEvent) {
    if (down.button !== 0 || !isFree(down)) return;
    const stop = new AbortController();
    const moved = (move: PointerEvent) => {
        if (Math.hypot(move.clientX - down.clientX, move.clientY - down.clientY) < dragDistance) return;
        stop.abort();
        if (move.buttons & 1) void invoke('plugin:window|start_dragging');
    };
    addEventListener('pointermove', moved, stop);
    addEventListener('pointerup', () => stop.abort(), stop);
}
