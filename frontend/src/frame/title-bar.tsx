import type {ComponentChildren} from 'preact';
import {useSignal} from '@preact/signals';
import {invoke} from '../core/api';

/// A press that moves drags the window; a press that stays may become a double click, which maximises it.
const dragDistance = 3;

function startDragging(down: PointerEvent) {
    if (down.button !== 0 || (down.target as Element).closest('button, input, a')) return;
    const stop = new AbortController();
    const moved = (move: PointerEvent) => {
        if (Math.hypot(move.clientX - down.clientX, move.clientY - down.clientY) < dragDistance) return;
        stop.abort();
        if (move.buttons & 1) void invoke('plugin:window|start_dragging');
    };
    addEventListener('pointermove', moved, stop);
    addEventListener('pointerup', () => stop.abort(), stop);
}

function maximize(event: MouseEvent) {
    if (!(event.target as Element).closest('button, input, a')) void invoke('plugin:window|internal_toggle_maximize');
}

export function TitleBar({children}: {children?: ComponentChildren}) {
    const refusal = useSignal('');
    const close = () => invoke('close_launcher_window').catch(error => (refusal.value = error.message));
    return (
        <header class="title-bar" onPointerDown={startDragging} onDblClick={maximize}>
            {children}
            <div class="window-buttons">
                <button aria-label="Minimise" onClick={() => invoke('plugin:window|minimize')}>–</button>
                <button aria-label="Maximise" onClick={() => invoke('plugin:window|toggle_maximize')}>□</button>
                <button aria-label="Close" onClick={close}>×</button>
            </div>
            {refusal.value && (
                <div class="close-refusal" role="alertdialog">
                    {refusal.value} <button onClick={() => invoke('quit_launcher')}>Quit</button>
                </div>
            )}
        </header>
    );
}
