import {signal} from '@preact/signals';
import {invoke, type Refusal, type Remedy} from '../core/api';
import * as memory from '../core/memory';
import type {Job, Release} from '../core/records';
import {goOnline} from '../core/sign-in';
import {
    account, changeRecord, checkedAt, checkRelease, downloadsWait, entryOf, refresh, releases, runningOf, settled,
} from '../core/state';
import {leadTo} from '../parts/advice';
import {confirm, prepareQuestion} from '../parts/dialog';
import {tell} from '../parts/toast';
import {gameOf, type Game} from './games';
import {fileFor} from './jobs';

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
    return Date.now() < checkedAt(known) + 300_000 ? known : lookAgain(known);
}

/// Installs a game's newest release, or updates to it. Answers the download's id; or nothing when there is no file for
/// that, and the game's page says so from then on.
export async function install(gameId: string): Promise<string | undefined> {
    const release = await newestRelease(gameId), entry = entryOf.value.get(gameId);
    const file = fileFor(release, entry);
    if (!file) return undefined;
    try {
        return await invoke('queue_install', {gameId, assetId: file.id});
    } catch (error) {
        const refusal = error as Refusal, isNew = !entry;
        if (isNew && refusal.code === 'library_away') refusal.remedy = leadTo('/storage', 'Choose another folder');
        throw refusal;
    }
}

/// Installs a game's newest release in place of a download that failed. Answers whether there is a file for that. The
/// core mostly lets go of the failed one by itself, or goes on with it when it is of the same file.
export async function installInstead({id, gameId}: Job) {
    const next = await install(gameId);
    if (next && next !== id) {
        await invoke('control_download', {id, action: 'cancel'}).catch((refusal: Refusal) => {
            if (refusal.code !== 'no_download') throw refusal;
        });
    }
    return !!next;
}

/// Goes on with a download that failed, or installs what lies in the place of its file by now.
export async function tryAgain(job: Job) {
    const {id, release, asset} = job, {tag, assets} = await lookAgain(release);
    const isReplaced = tag === release.tag && !assets.some(({sha256}) => sha256 === asset.sha256);
    if (!isReplaced || !await installInstead(job)) await invoke('control_download', {id, action: 'resume'});
}

export const waitsForPlay = ({status, gameId}: Job) =>
    status === 'queued' && (downloadsWait.value === 'play' || runningOf.value.has(gameId));

/// Play interrupted it, and is over. It goes on when the player says so.
export const isLeftByPlay = ({status, wait}: Job) =>
    status === 'paused' && wait === 'play' && downloadsWait.value !== 'play';

export interface LaunchOptions {
    arguments?: string;
    version?: string;
}

export const saveLaunchOptions = (gameId: string, options: LaunchOptions) => changeRecord(async () => {
    const {defaultArguments} = await invoke('game_launch_profiles', {gameId});
    const {versionLabel} = entryOf.value.get(gameId)!;
    await invoke('save_launch_options', {gameId, arguments: defaultArguments, version: versionLabel, ...options});
});

/// Takes a program that the player picks for what the game starts: their own copy, or the same file after it changed.
export const importProgram = (gameId: string) => invoke('import_executable', {gameId});

/// Whether a game still lacks the data that only the player's own disc has.
export const wantsDisc = ({entry, project}: Game) => !!project?.disc && !!entry?.managed && !entry.dataPrepared;

const discRemedy = (gameId: string): Remedy =>
    ({label: 'Choose your disc image…', act: () => play(gameId, 'prepare_original_data')});

/// Installs the game's version anew. The player reads first which changed files that replaces.
export async function repairGame(gameId: string, began?: (job: string) => void) {
    const pose = prepareQuestion(), start = async () => began?.(await invoke('repair_game', {gameId}));
    const replaced = await invoke('files_to_replace', {gameId}).catch(() => []);       // repair tells what is wrong
    if (!replaced.length) return start();
    const {title} = gameOf(gameId), names = replaced.slice(0, 8), others = replaced.length - names.length;
    pose(`Repairing ${title} replaces files that were changed. Repair it?`, () => confirm(`Repair ${title}?`,
        `These files were changed, and come back as they were at first: ${names.join(', ')}${
            others ? ` and ${others} more` : ''}. Yours are kept: “Your files from before” then tells where.`,
        'Repair', start));
}

/// For a game whose program is gone, or not the one that was added or installed.
const programRemedy = (gameId: string): Remedy => (entryOf.value.get(gameId)?.managed
    ? {label: 'Repair', act: () => repairGame(gameId)}
    : {label: 'Review executable', act: () => importProgram(gameId)});

export const playInBrowser = (gameId: string, privateSession = false) =>
    invoke('launch_browser_game', {gameId, privateSession});

/// Whether what the gaming browser opens next leaves no trace, wherever it is opened from.
export const isPrivate = signal(false);

/// Opens an address in the gaming browser, of which there is one.
export const openAddress = (url: string, title?: string) =>
    invoke('web_gaming_open_url', {url, title, privateSession: isPrivate.value});

/// Asks what runs to end: it may save first, or ask its player, who may play on. Only he ends it by force, while he still
/// knows why that is offered.
export async function askToEnd(gameId: string, title: string, end: (now?: true) => Promise<unknown>) {
    const latest = Date.now() + 60_000, startedAt = runningOf.peek().get(gameId)?.startedAt ?? 0;
    const isOver = () => Date.now() >= latest || runningOf.value.get(gameId)?.startedAt !== startedAt;
    await end();
    setTimeout(async () => {
        await refresh();
        if (isOver()) return;
        const left = latest - Date.now();
        const takeBack = tell(`${title} is still open. It may be asking you whether to save.`,
            {word: 'End it without saving', act: () => end(true), isTaken: isOver}, left);
        setTimeout(takeBack, left);                           // also while nobody reads it
    }, 5000);
}

const placeOfStop = (gameId: string) => `stopped ${gameId}`;

/// Until the core has noticed that a game ended, it shows as running. Who stops it then has what he asked for.
export function stopGame(gameId: string, title = gameOf(gameId).title) {
    memory.write(placeOfStop(gameId), `${runningOf.value.get(gameId)?.startedAt}`);
    return askToEnd(gameId, title, now => invoke('stop_game', {gameId, now}).catch((refusal: Refusal) => {
        if (refusal.code !== 'already_ended') throw refusal;
    }));
}

/// Whether the player ended the last session from here. It is recorded as if the game had failed, with code 1.
export const wasStopped = ({id, activity}: Game) =>
    memory.read(placeOfStop(id)) === `${activity?.sessions[0]?.startedAt}`;

/// What the gaming browser is called among the running games, and by the player.
export const gamingBrowser = 'tolvu-web-browser', gamingBrowserTitle = 'Gaming browser';

export const clearGamingBrowser = () => confirm('Clear the gaming browser?',
    'Sign-ins and scores of all that you opened by its address are deleted. Pinned games keep theirs.', 'Clear',
    () => invoke('web_gaming_clear_data', {clearHistory: true, clearSessionStorage: true}));

/// For a launch profile that was made for another version, or is gone.
const profileRemedy = (gameId: string) => leadTo(`/game/${gameId}/launch`, 'Launch options');

/// What players can do about a start that is refused, by the refusal's code. Each of these needs the library.
const remedies: Partial<Record<string, (gameId: string) => Remedy | undefined>> =
    {other_program: programRemedy, other_profile: profileRemedy, no_disc: discRemedy};

type Start = 'launch_game' | 'launch_offline_game' | 'choose_game_cartridge' | 'prepare_original_data';

export const play = (gameId: string, command: Start = 'launch_game') =>
    started(gameId, () => invoke(command, {gameId}));

/// Pressing Play also leaves the field with the launch options, and these have to be saved first. Some starts that are
/// refused can be put right where that is told.
export async function started(gameId: string, start: () => Promise<unknown>) {
    try {
        await settled();
        await start();
    } catch (error) {
        const refusal = error as Refusal, remedy = remedies[refusal.code ?? ''];
        if (remedy && account.peek()?.phase === 'offline') {
            refusal.message += ' That can be done once you are online.';
            refusal.remedy = {label: 'Go online', act: goOnline};
        } else if (remedy) {
            refusal.remedy = remedy(gameId);
        }
        throw refusal;
    }
}
