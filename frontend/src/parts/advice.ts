// What players can do about a refusal, told behind the core's own sentence.
import {invoke, type Refusal, type Remedy} from '../core/api';
import type {PlaySession} from '../core/records';
import {go, isAt} from '../core/route';

const runner = 'Windows programs need a runner: install Wine, or name another one in runner.json in the launcher’s '
    + 'configuration folder.';

/// By the refusal's code.
const advice = new Map([
    ['no_runner', runner],
    ['no_wine32', 'It is a 32-bit program, and Wine needs the package “wine32:i386” for those: run “dpkg '
        + '--add-architecture i386” and “apt update” first, then install it.'],
    ['no_browser', 'Install the package “chromium”, then try again.'],
    ['no_backup', 'Choose a backup of the library, from this PC or another.'],
    ['no_desktop', 'Your home has no folder for the desktop: the applications menu takes one too.'],
    ['local_recovery_unavailable', 'If that stays so, quit Tolvu and remove “marketplace-requests-v1” from its data '
        + 'folder. Texts that are not saved yet go with it.'],
]);

/// An earlier change of the marketplace is in doubt, and the player has to decide about it.
export const isForRequests = ({code}: Refusal) =>
    ['request_pending', 'recovery_full', 'draft_save_pending'].includes(code);

async function isDiskFull() {
    const storage = await invoke('library_storage').catch(() => null);
    const free = storage?.locations.find(({id}) => id === 'app')?.freeBytes;
    return typeof free === 'number' && free < 16_000_000;
}

/// The page is the main window's, whichever one asks.
const openSettings = () => invoke('social_open_library', {target: {screen: 'section', value: 'settings'}});

/// Whoever is there already needs no way, and no window without the side bar has these pages.
export function leadTo(to: string, label: string, act?: () => Promise<unknown>): Remedy | undefined {
    if (isAt(to) || !act && !document.querySelector('.side')) return undefined;
    return {label, act: act ?? (async () => go(to)), isElsewhere: true};
}

export async function explained(refusal: Refusal): Promise<Refusal> {
    const {code} = refusal;
    if (code === 'offline') refusal.remedy = leadTo('/settings', 'Open Settings', openSettings);
    if (code === 'disk_full') refusal.remedy = leadTo('/storage', 'Make room');
    // The core refuses whatever it cannot write down, and does not tell why.
    if (['not_written', 'local_recovery_unavailable'].includes(code) && await isDiskFull()) {
        refusal.message += ' The disk is full.';
        refusal.remedy = leadTo('/storage', 'Make room');
    } else if (advice.has(code)) {
        refusal.message += ` ${advice.get(code)}`;
    }
    if (isForRequests(refusal)) refusal.remedy = leadTo('/marketplace/requests', 'Show requests');
    return refusal;
}

export const noWindow = 'The browser ended before it opened a window. Where the system gives it no room of its own, it '
    + 'needs the package “chromium-sandbox”: install it, then try again.';

/// What to do about a game that ended before it began, by how it ended: a runner that is a script ends with 127 when it
/// found nothing to hand the game to, and our player of web games with 69 when the browser opened no window. A game in
/// text mode always ends at once: Wine shows no text without a terminal. The files of a game `fromHere` can be checked.
export function startAdvice(sessions: PlaySession[], fromHere: boolean): string | undefined {
    const {exitCode, seconds = 0} = sessions[0] ?? {};
    if (exitCode === 127) return `Could not start the game. ${runner}`;
    if (exitCode === 69) return noWindow;
    if (exitCode === 0 && sessions.every(({seconds}) => seconds < 2))
        return 'It ended at once, without a fault. Some programs only start the game and leave. If no window came, it may '
            + 'be a game in text mode: start it in a terminal, with “wineconsole” before the path of its program.';
    if (exitCode && seconds < 3)
        return `It ended at once, with code ${exitCode}.${fromHere ? ' “Check the files” may tell why.' : ''}`;
}
