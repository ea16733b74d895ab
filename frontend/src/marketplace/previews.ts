// Private previews: builds of games to come, which the player tries beside the library.
import {computed, effect, signal} from '@preact/signals';
import {invoke, type Refusal} from '../core/api';
import {keepLatest} from '../core/latest';
import {longWork} from '../core/long-work';
import {queue} from '../core/queue';
import {list, number, received, record, text} from '../core/received';
import type {Preview, PreviewProgress, PreviewResult, PreviewSave, PreviewTarget} from '../core/records';
import {isLoaded, ownedByPlayer, player, refresh, running, runningOf} from '../core/state';
import {size} from '../core/words';
import {askToEnd} from '../library/play';
import {tell} from '../parts/toast';

/// The newest first; nothing until the service has told.
export const previews = ownedByPlayer<Preview[] | null>(null);

const target = record<PreviewTarget>({
    accountKey: text, listingId: text, publicationId: text, architecture: text, archiveBytes: number, version: text,
});
const preview = record<Preview>({title: text, instructions: text, target});

/// What a preview is called among the running games, and while something is done to it.
const prefix = 'private-preview:';
type Named = Pick<PreviewTarget, 'publicationId'>;
export const keyOf = ({publicationId}: Named) => prefix + publicationId;
export const idOf = (gameId: string) => (gameId.startsWith(prefix) ? gameId.slice(prefix.length) : null);
const runningIds = computed(() => running.value.flatMap(({gameId}) => idOf(gameId) ?? []).join());

/// Who signs out can play on until the launcher ends, but from then on no page hears whether one still runs.
export const isPlayed = signal(false);
effect(() => {
    if (isLoaded.value) isPlayed.value = runningIds.value !== '';
});

longWork({
    endsWith: 'launcher',
    loss: () => isPlayed.value && (isLoaded.value
        ? 'The preview that you play ends now, and what you have not saved in it is lost.'
        : 'If the preview that you played still runs, it ends now, and what is not saved in it is lost.'),
});

/// One that its makers take back while it is played stays: else the player could not stop it.
export const lookAtPreviews = keepLatest(previews, async () => {
    const answer = await invoke('marketplace_request', {action: 'preview-library', data: {}});
    const offered = received(answer, {previews: list(preview)}).previews, known = previews.peek() ?? [];
    const ids = new Set(offered.map(one => one.target.publicationId)), played = runningIds.peek().split(',');
    const takenBack = known.filter(({target: {publicationId: id}}) => !ids.has(id) && played.includes(id));
    return [...offered, ...takenBack];
});

export const previewOf = (id: string) => previews.value?.find(one => one.target.publicationId === id);

/// What is done to previews, by their ids.
type Phase = PreviewProgress['phase'] | 'waiting' | 'beginning' | 'stopping';
type Work = Pick<PreviewProgress, 'done' | 'total'> & {phase: Phase};
export const works = signal<Record<string, Work>>({});

const hearOf = longWork({
    endsWith: 'session',
    loss: () => Object.keys(works.value).length > 0
        && 'A preview is not ready yet. That ends now and has to begin anew.',
    steps: {
        /// Of those that download it can be told how far they are; the rest takes but a moment.
        marketplace: () => Object.values(works.value).map(({phase, done, total}) =>
            (phase === 'downloading' ? {done, total} : {done: 0, total: 0})),
    },
});

function show(id: string, work?: Work) {
    const {[id]: _, ...others} = works.peek();
    works.value = work ? {...others, [id]: work} : others;
}

/// What this page waits for, and whether the player has ended it.
const awaited = new Map<string, {isStopped: boolean}>();
let silence: ReturnType<typeof setTimeout>;

/// The core ends it with the session, and whoever has left or comes next needs no word of that.
effect(() => {
    void player.value;
    for (const mine of awaited.values()) mine.isStopped = true;
});

/// Of other work, as after the page came back, it hears only while that goes on: until there is news of the next.
function hear({publicationId: id, ...work}: PreviewProgress) {
    if (awaited.get(id)?.isStopped) return;
    for (const other of Object.keys(works.peek())) if (other !== id && !awaited.has(other)) show(other);
    show(id, work);
    clearTimeout(silence);
    if (!awaited.has(id)) silence = setTimeout(show, 5000, id);
}

export function followPreviews() {
    hearOf('marketplace-preview-progress', hear);
    let played: string[] = [];
    // One that runs is called by its title everywhere, and one that was taken back meanwhile goes when it ends.
    effect(() => {
        const now = runningIds.value.split(',').filter(Boolean), hasEnded = played.some(id => !now.includes(id));
        played = now;
        if (hasEnded || now.some(id => !previewOf(id))) lookAtPreviews().catch(() => {});
    });
}

/// The core works on one preview at a time; another waits here for its turn.
const inTurn = queue();

/// Answers nothing when the player ended it.
async function work(target: PreviewTarget, how: {verifyOnly?: boolean; repair?: boolean}) {
    const id = target.publicationId, mine = {isStopped: false};
    awaited.set(id, mine);
    show(id, {phase: 'waiting', done: 0, total: 0});
    try {
        return await inTurn<PreviewResult | null>(async () => {
            if (mine.isStopped) return null;
            show(id, {phase: 'beginning', done: 0, total: 0});
            return invoke('install_marketplace_preview', {target, ...how});
        });
    } catch (refusal) {
        if (mine.isStopped) return null;
        throw withRepair(refusal as Refusal, target);
    } finally {
        if (awaited.get(id) === mine) {
            awaited.delete(id);
            show(id);
        }
    }
}

export const install = (target: PreviewTarget) => work(target, {});

/// Where repairs have put what had changed, by the previews' ids.
export const backups = ownedByPlayer<Record<string, string>>({});

/// Whoever went elsewhere meanwhile is told, too.
async function makeSure(target: PreviewTarget, how: {verifyOnly: true} | {repair: true}) {
    const {publicationId: id, version} = target, done = await work(target, how);
    if (!done) return;
    if (done.backupFolder) backups.value = {...backups.peek(), [id]: done.backupFolder};
    tell(`${previewOf(id)?.title ?? 'The preview'} ${version} is just as it was reviewed.`);
}
export const check = (target: PreviewTarget) => makeSure(target, {verifyOnly: true});
export const repair = (target: PreviewTarget) => makeSure(target, {repair: true});

export async function stopWork(target: Named) {
    const {publicationId: id} = target, mine = awaited.get(id);
    if (mine) mine.isStopped = true;
    if (works.peek()[id]?.phase === 'waiting') return show(id);
    show(id, {phase: 'stopping', done: 0, total: 0});         // the core may wait for a slow service
    await endWork(target);
}
export const endWork = (target: Named) => invoke('end_operation', {name: keyOf(target)});
export const stopAllWork = () =>
    Promise.all(Object.keys(works.peek()).map(publicationId => stopWork({publicationId})));

/// One whose files have changed can be put right where that is told.
function withRepair(refusal: Refusal, target: PreviewTarget) {
    if (refusal.code === 'preview_repair_needed') refusal.remedy = {label: 'Repair', act: () => repair(target)};
    return refusal;
}
const orRepair = (target: PreviewTarget) => (refusal: Refusal) => Promise.reject(withRepair(refusal, target));

/// The latest start of each preview, by its id, until the player stops it. The core keeps no history of them.
const starts = ownedByPlayer<Record<string, {hasFailed?: boolean} | undefined>>({});
const noteStart = ({publicationId: id}: Named, start?: {hasFailed?: boolean}) =>
    (starts.value = {...starts.peek(), [id]: start});

/// Whether it was gone as soon as it had begun.
export const hasFailed = ({publicationId: id}: Named) => !!starts.value[id]?.hasFailed;

export async function play(target: PreviewTarget) {
    const start = {};
    noteStart(target, start);
    await invoke('marketplace_preview_play', {target}).catch(orRepair(target));
    const isLatest = () => starts.peek()[target.publicationId] === start;
    setTimeout(async () => {
        if (isLatest()) await refresh();
        if (isLatest() && !runningOf.peek().has(keyOf(target))) noteStart(target, {hasFailed: true});
    }, 3000);
}

export function stop(target: PreviewTarget) {
    noteStart(target);
    return askToEnd(keyOf(target), previewOf(target.publicationId)?.title ?? 'The preview',
        now => invoke('marketplace_preview_stop', {target, now}));
}

export const copySaves = (target: PreviewTarget, source: string, saves: PreviewSave[]) =>
    invoke('marketplace_preview_copy_saves', {
        target, source, selection: saves.map(({path, sha256, bytes}) => ({path, sha256, bytes})),
    }).catch(orRepair(target));

const words: Record<Phase, string> = {
    'waiting': 'Waits for its turn', 'beginning': 'Getting ready', 'stopping': 'Stopping',
    'verifying': 'Checking its files', 'downloading': 'Downloading', 'extracting': 'Unpacking',
    'preparing-repair': 'Looking for what has changed', 'checking-access': 'Putting it in place',
    'restoring': 'Putting its files back',
};

export const standing = ({phase, done, total}: Work) =>
    words[phase] + (phase === 'downloading' && total ? `: ${size(done)} of ${size(total)}` : '…');
