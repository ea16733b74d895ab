import {invoke, Refusal, type Remedy} from '../core/api';
import type {ReleaseAsset} from '../core/records';
import {checkRelease, entryOf, releases} from '../core/state';
import type {Game} from './games';
import {installable} from './jobs';

/// Installs a file of a game's newest release, which is looked up first when it is not known yet. Answers whether there
/// is such a file; when there is none, the game's page says so from then on.
export async function install(gameId: string, file?: ReleaseAsset) {
    const [first] = installable(releases.value[gameId] ?? await checkRelease(gameId)), chosen = file ?? first;
    if (chosen) await invoke('queue_install', {gameId, assetId: chosen.id});
    return !!chosen;
}

const runnerAdvice = 'Windows programs need a runner: install Wine, or name another one in runner.json in the '
    + 'launcher’s configuration folder.';

/// What to do about a game whose runner is a script that found nothing to hand it to: shells end with 127 then.
export const startAdvice = (lastExitCode: number | null | undefined) =>
    (lastExitCode === 127 ? `Could not start the game. ${runnerAdvice}` : undefined);

/// Takes a program that the player picks for what the game starts: their own copy, or the same file after it changed.
export const importProgram = (gameId: string) => invoke('import_executable', {gameId});

/// Whether a game still lacks the data that only the player's own disc has.
export const wantsDisc = ({entry, project}: Game) => !!project?.disc && !!entry?.managed && !entry.dataPrepared;

const discRemedy = (gameId: string): Remedy =>
    ({label: 'Choose your disc image…', act: () => play(gameId, 'prepare_original_data')});

/// For a game whose program is not the one that was added or installed.
const programRemedy = (gameId: string): Remedy => (entryOf.value.get(gameId)?.managed
    ? {label: 'Repair', act: () => invoke('repair_game', {gameId})}
    : {label: 'Review executable', act: () => importProgram(gameId)});

/// Whatever is played in the browser needs one.
async function inBrowser(start: Promise<unknown>) {
    try {
        await start;
    } catch (refusal) {
        const {message} = refusal as Error;
        throw !/^Tolvu (player|browser) unavailable\.$/.test(message) ? refusal
            : new Refusal(`${message} Install the package “chromium”, then try again.`);
    }
}

export const playInBrowser = (gameId: string, privateSession = false) =>
    inBrowser(invoke('launch_browser_game', {gameId, privateSession}));

/// Opens an address in the gaming browser, of which there is one.
export const openAddress = (url: string, title?: string, privateSession = false) =>
    inBrowser(invoke('web_gaming_open_url', {url, title, privateSession}));

/// What the gaming browser is called among the running games.
export const gamingBrowser = 'tolvu-web-browser';

type Start = 'launch_game' | 'launch_offline_game' | 'choose_game_cartridge' | 'prepare_original_data';

/// Starts a game. When no runner for Windows programs is there, the player also learns what to do about it.
export async function play(gameId: string, command: Start = 'launch_game') {
    try {
        await invoke(command, {gameId});
    } catch (error) {
        const refusal = error as Refusal, {message} = refusal;
        if (message.includes('Review executable')) refusal.remedy = programRemedy(gameId);
        if (message.startsWith('Prepare your original')) refusal.remedy = discRemedy(gameId);
        throw refusal.code !== 'no_runner' ? refusal : new Refusal(`${message} ${runnerAdvice}`);
    }
}
