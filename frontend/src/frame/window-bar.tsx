import type {ComponentChildren} from 'preact';
import {useSignal} from '@preact/signals';
import {invoke} from '../core/api';
import {Icon} from '../parts/icon';
import './window-bar.css';

/// A press that moves drags the window; a press that stays may become a double click, which maximises it.
const dragDistance = 3;

const isFree = (event: Event) => !(event.target as Element).closest('button, input, a, [popover]');

function startDragging(down: PointerEvent) {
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

interface Props {
    close: () => Promise<unknown>;
    children?: ComponentChildren;
}

/// The bar of a frameless window. Its free places drag the window.
export function WindowBar({close, children}: Props) {
    const isClosing = useSignal(false);
    const press = async () => {
        isClosing.value = true;
        await close();
        isClosing.value = false;
    };
    return (
        <header class="title-bar" onPointerDown={startDragging}
            onDblClick={event => isFree(event) && invoke('plugin:window|internal_toggle_maximize')}>
            {children}
            <div class="window-buttons">
                <button aria-label="Minimise" onClick={() => invoke('plugin:window|minimize')}>
                    <Icon name="minimise" />
                </button>
                <button aria-label="Maximise" onClick={() => invoke('plugin:window|toggle_maximize')}>
                    <Icon name="maximise" />
                </button>
                <button aria-label="Close" disabled={isClosing.value} onClick={press}>
                    <Icon name="close" />
                </button>
            </div>
        </header>
    );
}
