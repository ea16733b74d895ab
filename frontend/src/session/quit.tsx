// The ways out of the launcher.
import {effect} from '@preact/signals';
import {invoke, Refusal} from '../core/api';
import {isTyping} from '../core/keyboard';
import {lookAtLongWork, lossesBy} from '../core/long-work';
import {refresh, settings, settled} from '../core/state';
import {textsUnsent} from '../core/unsent';
import {joined} from '../core/words';
import {Button} from '../parts/button';
import {ask, closeDialog, confirm} from '../parts/dialog';
import {saveAllTyped} from '../parts/typed';

/// What the player was writing is saved before they leave.
async function finishWriting() {
    if (isTyping()) (document.activeElement as HTMLElement).blur();
    await settled();
}

/// What would be lost of the player's own words. By then it is known what else would be: a hidden window knows only what
/// was.
export async function textsLost() {
    await Promise.all([finishWriting(), refresh(), lookAtLongWork()]);
    return joined('\n', await saveAllTyped() && 'Something that you typed could not be saved.', await textsUnsent());
}

/// What stops when the launcher ends, as it is at the moment. Games go on without it.
const losses = (texts: string) => joined('\n', lossesBy('launcher'), texts);
const Losses = ({texts}: {texts: string}) => <>{losses(texts)}</>;

const end = () => invoke('quit_launcher');

/// Whether nothing would stop or be lost. Otherwise the player is asked, and can still do it.
async function isFreeTo(word: string, leave: () => Promise<unknown>): Promise<boolean> {
    const texts = await textsLost();
    if (!losses(texts)) return true;
    confirm(`${word} Tolvu`, <Losses texts={texts} />, word, leave);
    return false;
}

export const quit = async () => await isFreeTo('Quit', end) && end();

const restart = () => invoke('launcher_update_restart');
export const isFreeToRestart = () => isFreeTo('Restart', restart);

/// Into the update that is ready. What blocks that is told before any question.
export async function restartToUpdate() {
    const {restartBlocked} = await invoke('launcher_update_status');
    if (restartBlocked) throw new Refusal(restartBlocked);
    if (await isFreeToRestart()) await restart();
}

/// What the player chose holds on after they have signed out.
let endsWithWindow = false;
effect(() => {
    if (settings.value) endsWithWindow = settings.value.closeToTray === false;
});

/// The window hides behind the tray's icon, or the launcher ends: as the player chose. Hiding may be refused, for want
/// of a tray; the player can still quit.
export async function closeWindow() {
    await finishWriting();
    if (endsWithWindow) return quit();
    try {
        await invoke('close_launcher_window');
        document.querySelectorAll('video').forEach(film => film.pause());     // nobody sees them, nor could stop them
    } catch (refusal) {
        const texts = await textsLost();
        ask('Close Tolvu', (
            <>
                <p>{(refusal as Error).message} <Losses texts={texts} /></p>
                {settings.value && (
                    <p>To be asked no more, turn off “Stay in the tray when the window closes” in Settings.</p>
                )}
                <footer>
                    <Button autofocus onClick={closeDialog}>Keep it open</Button>
                    <Button kind="primary" act={end}>Quit</Button>
                </footer>
            </>
        ));
    }
}
