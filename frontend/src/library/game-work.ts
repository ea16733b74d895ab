// Long work for a game that is no download: the core does it, also while the player is elsewhere or the page is gone.
import {computed, effect, signal} from '@preact/signals';
import {invoke, listen} from '../core/api';
import {keepLatest} from '../core/latest';
import {longWork} from '../core/long-work';
import type {GameWork, WorkKind} from '../core/records';
import {jobOf, refresh, runningOf} from '../core/state';
import {watch} from '../core/watch';
import {joined, naming, size} from '../core/words';
import {gameOf} from './games';

/// The last of each kind for each game, also when it has ended; nothing until the core has told.
export const works = signal<GameWork[] | null>(null);
export const going = computed(() => (works.value ?? []).filter(({state}) => state === 'running'));
export const lastWork = (gameId: string, kind: WorkKind) =>
    works.value?.find(work => work.gameId === gameId && work.kind === kind);

const askForWork = keepLatest(works, async () => {
    const latest = (await invoke('game_work')).map(work => ({...work, message: naming(work.message, work.file)}));
    const hasEnded = ({began}: GameWork) => latest.some(work => work.began === began && work.state !== 'running');
    if (going.peek().some(hasEnded)) await refresh();         // the library has what it brought
    return latest;
});
/// A core that does not answer is asked again with the next news.
const lookAtWork = () => askForWork().catch(() => {});

const isBusy = computed(() => going.value.length > 0);

export function followWork() {
    listen('tolvu-game-work', lookAtWork);
    effect(() => (isBusy.value ? watch(0.5, lookAtWork) : void lookAtWork()));
}

const doing: Record<WorkKind, string> = {
    backup: 'Backing up', restore: 'Restoring', move: 'Moving', preparation: 'Preparing the data of',
    testing: 'Installing Testing of', libraries: 'Bringing newer libraries for',
};
/// Such as "Backing up Paper Boats".
export const nameOf = ({kind, gameId}: GameWork) => `${doing[kind]} ${gameOf(gameId).title}`;

/// It brings something from the network, and shows where downloads do.
export const isDownload = ({kind}: GameWork) => kind === 'testing';

/// It runs, it is not downloaded yet, or work on its files goes on: the core refuses whatever would change them, or how
/// it starts.
export const isInUse = (gameId: string) => runningOf.value.has(gameId)
    || (jobOf.value.get(gameId)?.status ?? 'failed') !== 'failed'
    || going.value.some(work => work.gameId === gameId && !isDownload(work));

longWork({
    endsWith: 'launcher',
    loss: () => joined('\n', ...going.value.map(work =>
        `${nameOf(work)} is not finished. It ends now and has to begin anew.`)),
    steps: {
        downloads: () => going.value.filter(isDownload),
        storage: () => going.value.filter(work => !isDownload(work)),
    },
    look: lookAtWork,
});

const beginnings: Partial<Record<WorkKind, string>> = {
    preparation: 'reading your disc image', libraries: 'up to 310 MB may have to come first',
};

export function standing({kind, gameId, done, total, isWaiting}: GameWork): string {
    if (isWaiting) return 'waiting until downloads may go on';
    if (!total) return beginnings[kind] ?? 'looking at its files';
    if (kind !== 'testing' || done < total) return `${size(done)} of ${size(total)}`;
    return runningOf.value.has(gameId) ? 'it takes its place when you stop playing' : 'being put in place';
}

export const stop = ({operation}: GameWork) => invoke('end_operation', {name: operation});

/// What this page has begun and waits for: a refusal then stands where the player pressed.
const awaited = new Set<WorkKind>();
export const isAwaited = ({kind}: GameWork) => awaited.has(kind);

/// The latest of a kind: of one game, or of any.
const latest = (kind: WorkKind, gameId?: string) => (works.peek() ?? [])
    .filter(work => work.kind === kind && (!gameId || work.gameId === gameId)).sort((a, b) => b.began - a.began)[0];

/// What the player ends himself is no refusal.
const begin = (kind: WorkKind, act: () => Promise<unknown>, gameId?: string) => async () => {
    const before = latest(kind, gameId);
    awaited.add(kind);
    try {
        await act();
    } catch (refusal) {
        await lookAtWork();
        const ended = latest(kind, gameId);
        if (ended?.state !== 'cancelled' || ended.began === before?.began) throw refusal;
    } finally {
        await lookAtWork();
        awaited.delete(kind);
    }
};

export const backUp = (gameId: string) => begin('backup', () => invoke('back_up_game_files', {gameId}), gameId);
export const backUpPortable = (gameId: string) =>
    begin('backup', () => invoke('back_up_portable_game', {gameId}), gameId);
export const restore = begin('restore', () => invoke('restore_game_files'));
export const installTesting = begin('testing', () => invoke('change_openttd_channel', {action: 'install-testing'}));
export const upgrade = (gameId: string) =>
    begin('libraries', () => invoke('exe_rtx_apply_dlss_upgrade', {gameId}), gameId);
