import {useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {invoke} from '../core/api';
import {go, place} from '../core/route';
import {settings} from '../core/state';
import {Button} from '../parts/button';
import {ask, closeDialog} from '../parts/dialog';
import {Icon} from '../parts/icon';
import {query} from '../library/catalogue';

/// A press that moves drags the window; a press that stays may become a double click, which maximises it.
const dragDistance = 3;

const isFree = (event: Event) => !(event.target as Element).closest('button, input, a');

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

/// Closing may be refused, for want of a tray; the player can still quit.
export async function closeWindow() {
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

function Search() {
    const field = useRef<HTMLInputElement>(null);
    useEffect(() => {
        const reach = (event: KeyboardEvent) => {
            const isTyping = (event.target as Element).matches?.('input, textarea, select');
            if (event.key === '/' && !isTyping || (event.ctrlKey && 'kf'.includes(event.key.toLowerCase()))) {
                event.preventDefault();
                field.current!.select();
            }
        };
        addEventListener('keydown', reach);
        return () => removeEventListener('keydown', reach);
    }, []);
    const look = (text: string) => {
        query.value = text;
        if (text && place.value !== 'catalogue') go('/catalogue');
        document.querySelector('.scroller')?.scrollTo(0, 0);
    };
    const press = (event: KeyboardEvent) => {
        if (event.key === 'Escape') look('');
        if (event.key !== 'ArrowDown' && event.key !== 'Enter') return;
        event.preventDefault();
        document.querySelector<HTMLElement>('.window a')?.focus();
    };
    return (
        <label class="search">
            <Icon name="search" />
            <input ref={field} type="text" placeholder="Search the catalogue" value={query} spellcheck={false}
                aria-label="Search the catalogue" onInput={event => look(event.currentTarget.value)}
                onKeyDown={press} />
            <kbd>/</kbd>
        </label>
    );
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
                </>
            )}
            <WindowButtons />
        </header>
    );
}
