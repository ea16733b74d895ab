// The ways out of the launcher.
import {isTextUnsent} from '../chat/unsent';
import {invoke} from '../core/api';
import {isTyping} from '../core/keyboard';
import {downloads, refresh, settings, settled} from '../core/state';
import {joined} from '../core/words';
import {isGoing} from '../library/jobs';
import {Button} from '../parts/button';
import {ask, closeDialog, confirm} from '../parts/dialog';

/// What the player was writing is saved before they leave.
async function finishWriting() {
    if (isTyping()) (document.activeElement as HTMLElement).blur();
    await settled();
}

/// Asks first when something would stop or be lost. Games go on without the launcher.
export async function quit() {
    await finishWriting();
    await refresh();                                          // a hidden window knows only what was
    const reasons = joined(' ',
        downloads.value.some(isGoing) && 'A download is running. It pauses now and waits for your next start.',
        await isTextUnsent() && 'What you wrote in Friends & Chat is not sent yet.');
    if (!reasons) return invoke('quit_launcher');
    confirm('Quit Tolvu', reasons, 'Quit', () => invoke('quit_launcher'));
}

/// The window hides behind the tray's icon, or the launcher ends: as the player chose. Hiding may be refused, for want
/// of a tray; the player can still quit.
export async function closeWindow() {
    await finishWriting();
    if (settings.value?.closeToTray === false) return quit();
    try {
        await invoke('close_launcher_window');
    } catch (refusal) {
        ask('Close Tolvu', (
            <>
                <p>{(refusal as Error).message}</p>
                <footer>
                    <Button autofocus onClick={closeDialog}>Keep it open</Button>
                    <Button kind="primary" act={quit}>Quit</Button>
                </footer>
            </>
        ));
    }
}
