import type {ComponentChildren} from 'preact';
import {useSignal} from '@preact/signals';
import {invoke} from '../core/api';
import {isFree, startDragging} from '../parts/drag-window';
import {Icon} from '../parts/icon';
import './window-bar.css';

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
