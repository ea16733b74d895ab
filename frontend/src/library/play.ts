import {computed, signal} from '@preact/signals';
import {invoke, Refusal, type Remedy} from '../core/api';
import type {Job, Release} from '../core/records';
import {checkRelease, entryOf, inTurn, releases, running, runningOf, settings} from '../core/state';
import type {Game} from './games';
import {fileFor, reasons} from './jobs';

/// Asks for a game's newest release. What is known of it has to do when no answer comes soon.
function lookAgain(known: Release): Promise<Release> {
    return new Promise(done => {
        const timer = setTimeout(done, 5000, known);
        checkRelease(known.gameId).catch(() => known).then(done).finally(() => clearTimeout(timer));
    });
}

/// A game's newest release, as it was at most five minutes ago: some hosts replace a release's files day by day.
export async function newestRelease(gameId: string): Promise<Release> {
    const known = releases.value[gameId];
    if (!known) return checkRelease(gameId);
    return Date.now() < known.checkedAt + 300_000 ? known : lookAgain(known);
}

/// For a new game, where the disk that is to have those is away.
const otherFolder: Remedy = {label: 'Choose another folder', act: async () => void (location.hash = '/storage')};

/// Installs a game's newest release, or updates to it. Answers whether there is a file for that; when there is none,
/// the game's page says so from then on.
export async function install(gameId: string) {
    const release = await newestRelease(gameId), entry = entryOf.value.get(gameId);
    const file = fileFor(release, entry);
    if (!file) return false;
    try {
        await invoke('queue_install', {gameId, assetId: file.id});
    } catch (refusal) {
        const isAway = !entry && (refusal as Refusal).code === 'library_away';
        throw isAway ? Object.assign(refusal as Refusal, {remedy: otherFolder}) : refusal;
    }
    return true;
}

/// Goes on with a download that failed, or installs what lies in the place of its file by now.
export async function tryAgain({id, gameId, release, asset}: Job) {
    const {tag, assets} = await lookAgain(release);
    const isReplaced = tag === release.tag && !assets.some(({sha256}) => sha256 === asset.sha256);
    const action = isReplaced && await install(gameId) ? 'cancel' : 'resume';
    await invoke('control_download', {id, action});
}

/// Whether what is played now keeps downloads waiting, by the game's own rule or as the settings have it.
const holdsDownloads = computed(() => running.value.some(({gameId}) => {
    const rule = entryOf.value.get(gameId)?.updates.duringPlay ?? 'inherit';
    return rule === 'pause' || rule === 'inherit' && !!settings.value?.pauseDownloadsWhilePlaying;
}));

export const waitsForPlay = ({status, gameId}: Job) =>
    status === 'queued' && (holdsDownloads.value || runningOf.value.has(gameId));

/// Play interrupted it, and is over. It goes on when the player says so.
export const isLeftByPlay = ({status, error}: Job) =>
    status === 'paused' && error === reasons.pausedForPlay && !holdsDownloads.value;

export interface LaunchOptions {
    arguments?: string;
    version?: string;
}

export const saveLaunchOptions = (gameId: string, options: LaunchOptions) => inTurn(async () => {
    const {defaultArguments} = await invoke('game_launch_profiles', {gameId});
    const {versionLabel} = entryOf.value.get(gameId)!;
    await invoke('save_launch_options', {gameId, arguments: defaultArguments, version: versionLabel, ...options});
});

const runnerAdvice = 'Windows programs need a runner: install Wine, or name another one in runner.json in the '
    + 'launcher’s configuration folder.';

/// What to do about a start that was refused, by the refusal's code.
const remedies: Record<string, string> = {
    no_runner: runnerAdvice,
    no_wine32: 'It is a 32-bit program, and Wine needs the package “wine32:i386” for those: run “dpkg '
        + '--add-architecture i386” and “apt update” first, then install it.',
};

/// What to do about a game that ended before it began, by how it ended: a runner that is a script ends with 127 when it
/// found nothing to hand the game to, and our player of web games with 69 when the browser opened no window.
export const startAdvice = (lastExitCode: number | null | undefined) => ({
    127: `Could not start the game. ${runnerAdvice}`,
    69: 'The browser ended before it opened a window. Where the system gives it no room of its own, it needs the package '
        + '“chromium-sandbox”: install it, then try again.',
})[lastExitCode ?? 0];

/// Takes a program that the player picks for what the game starts: their own copy, or the same file after it changed.
export const importProgram = (gameId: string) => invoke('import_executable', {gameId});

/// Whether a game still lacks the data that only the player's own disc has.
export const wantsDisc = ({entry, project}: Game) => !!project?.disc && !!entry?.managed && !entry.dataPrepared;

const discRemedy = (gameId: string): Remedy =>
    ({label: 'Choose your disc image…', act: () => play(gameId, 'prepare_original_data')});

/// For a game whose program is gone, or not the one that was added or installed.
const programRemedy = (gameId: string): Remedy => (entryOf.value.get(gameId)?.managed
    ? {label: 'Repair', act: () => invoke('repair_game', {gameId})}
    : {label: 'Review executable', act: () => importProgram(gameId)});

/// Whatever is played in the browser needs one.
async function inBrowser(start: Promise<unknown>) {
    try {
        await start;
    } catch (refusal) {
        const {message, code} = refusal as Refusal;
        throw code !== 'no_browser' ? refusal
            : new Refusal(`${message} Install the package “chromium”, then try again.`);
    }
}

export const playInBrowser = (gameId: string, privateSession = false) =>
    inBrowser(invoke('launch_browser_game', {gameId, privateSession}));

/// Whether what the gaming browser opens next leaves no trace, wherever it is opened from.
export const isPrivate = signal(false);

/// Opens an address in the gaming browser, of which there is one.
export const openAddress = (url: string, title?: string) =>
    inBrowser(invoke('web_gaming_open_url', {url, title, privateSession: isPrivate.value}));

/// What the gaming browser is called among the running games.
export const gamingBrowser = 'tolvu-web-browser';

type Start = 'launch_game' | 'launch_offline_game' | 'choose_game_cartridge' | 'prepare_original_data';

export const play = (gameId: string, command: Start = 'launch_game') => started(gameId, invoke(command, {gameId}));

/// A start that is refused also tells what can be done about it, such as installing a runner for Windows programs.
export async function started(gameId: string, start: Promise<unknown>) {
    try {
        await start;
    } catch (error) {
        const refusal = error as Refusal, {message} = refusal;
        if (refusal.code === 'other_program') refusal.remedy = programRemedy(gameId);
        if (refusal.code === 'no_disc') refusal.remedy = discRemedy(gameId);
        const advice = remedies[refusal.code];
        throw advice ? new Refusal(`${message} ${advice}`) : refusal;
    }
}
