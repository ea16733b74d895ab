import {useSignal} from '@preact/signals';
import {invoke} from '../core/api';
import {downloads, refresh, settings, settled} from '../core/state';
import {isGoing} from '../library/jobs';
import {Button} from '../parts/button';
import {ask, closeDialog, confirm} from '../parts/dialog';
import {Icon} from '../parts/icon';
import {Player} from './player';
import {Search} from './search';
import './title-bar.css';

/// A press that moves drags the window; a press that stays may become a double click, which maximises it.
const dragDistance = 3;

const isFree = (event: Event) => !(event.target as Element).closest('button, input, a, .menu');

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

/// What the player was writing is saved before they leave.
async function finishWriting() {
    (document.activeElement as HTMLElement | null)?.blur();
    await settled();
}

/// Closing may be refused, for want of a tray; the player can still quit.
export async function closeWindow() {
    await finishWriting();
    try {
        await invoke('close_launcher_window');
    } catch (refusal) {
        ask('Close Tolvu', (
            <>
                <p>{(refusal as Error).message}</p>
                <footer>
                    <Button autofocus onClick={closeDialog}>Keep it open</Button>
                    <Button kind="primary" act={() => invoke('quit_launcher')}>Quit</Button>
                </footer>
            </>
        ));
    }
}

/// From the tray. Games go on without the launcher, a download does not.
export async function quit() {
    await finishWriting();
    await refresh();                                          // a hidden window knows only what was
    if (!downloads.value.some(isGoing)) return invoke('quit_launcher');
    confirm('Quit Tolvu', 'A download is running. It pauses now and waits for your next start.', 'Quit',
        () => invoke('quit_launcher'));
}

function WindowButtons() {
    const isAsking = useSignal(false);
    const close = async () => {
        isAsking.value = true;
        await closeWindow();
        isAsking.value = false;
    };
    return (
        <div class="window-buttons">
            <button aria-label="Minimise" onClick={() => invoke('plugin:window|minimize')}>
                <Icon name="minimise" />
            </button>
            <button aria-label="Maximise" onClick={() => invoke('plugin:window|toggle_maximize')}>
                <Icon name="maximise" />
            </button>
            <button aria-label="Close" disabled={isAsking.value} onClick={close}>
                <Icon name="close" />
            </button>
        </div>
    );
}

/// The frameless window's own bar. Its free places drag the window.
export function TitleBar({hasLibrary}: {hasLibrary: boolean}) {
    return (
        <header class="title-bar" onPointerDown={startDragging}
            onDblClick={event => isFree(event) && invoke('plugin:window|internal_toggle_maximize')}>
            {hasLibrary && (
                <>
                    <div class="steps">
                        <Button kind="quiet" icon="back" aria-label="Back" onClick={() => history.back()} />
                        <Button kind="quiet" icon="forward" aria-label="Forward" onClick={() => history.forward()} />
                    </div>
                    <Search />
                    {settings.value?.offline && (
                        <a class="offline-mark" href="#/settings"><Icon name="offline" /> Offline mode</a>
                    )}
                    <div class="title-bar-end">{/* what has news for the player, and last the player */}
                        <Player />
                    </div>
                </>
            )}
            <WindowButtons />
        </header>
    );
}
