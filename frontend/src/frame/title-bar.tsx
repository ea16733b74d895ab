import {invoke} from '../core/api';
import {downloads, refresh, settings, settled} from '../core/state';
import {isGoing} from '../library/jobs';
import {Button} from '../parts/button';
import {ask, closeDialog, confirm} from '../parts/dialog';
import {Icon} from '../parts/icon';
import {Bell} from './bell';
import {FriendsButton} from './friends-button';
import {Player} from './player';
import {Search} from './search';
import {WindowBar} from './window-bar';
import './title-bar.css';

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

/// What is at hand on every page.
export function TitleBar({hasLibrary}: {hasLibrary: boolean}) {
    return (
        <WindowBar close={closeWindow}>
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
                        <Bell />
                        <FriendsButton />
                        <Player />
                    </div>
                </>
            )}
        </WindowBar>
    );
}
