// Private previews: builds of games to come, which the player tries beside the library.
import {computed, effect, signal} from '@preact/signals';
import {invoke, listen, type Refusal} from '../core/api';
import {keepEqual} from '../core/equal';
import {queue} from '../core/queue';
import {list, name, number, received, record, text} from '../core/received';
import type {Preview, PreviewProgress, PreviewResult, PreviewSave, PreviewTarget} from '../core/records';
import {ownedByPlayer, running} from '../core/state';
import {size} from '../core/words';

/// The newest first; nothing until the service has told.
export const previews = ownedByPlayer<Preview[] | null>(null);

const target = record<PreviewTarget>({
    accountKey: text, listingId: text, publicationId: text, architecture: text, archiveBytes: number, version: text,
});
const preview = record<Preview>({title: name, instructions: text, target});

export async function lookAtPreviews() {
    const answer = await invoke('marketplace_request', {action: 'preview-library', data: {}});
    previews.value = keepEqual(previews.peek(), received(answer, {previews: list(preview)}).previews);
}

export const previewOf = (id: string) => previews.value?.find(one => one.target.publicationId === id);

/// What a preview is called among the running games, and while something is done to it.
const prefix = 'private-preview:';
export const keyOf = ({publicationId}: PreviewTarget) => prefix + publicationId;
export const idOf = (gameId: string) => (gameId.startsWith(prefix) ? gameId.slice(prefix.length) : null);
const runningIds = computed(() => running.value.flatMap(({gameId}) => idOf(gameId) ?? []).join());

/// What is done to previews, by their ids.
type Work = Pick<PreviewProgress, 'done' | 'total'> & {phase: PreviewProgress['phase'] | 'waiting' | 'beginning'};
export const works = signal<Record<string, Work>>({});

/// Of those that download it can be told how far they are; the rest takes but a moment.
export const arriving = computed(() => Object.values(works.value).map(({phase, done, total}) =>
    (phase === 'downloading' ? {done, total} : {done: 0, total: 0})));

function show(id: string, work?: Work) {
    const {[id]: _, ...others} = works.peek();
    works.value = work ? {...others, [id]: work} : others;
}

/// What this page waits for, and whether the player has ended it.
const awaited = new Map<string, {isStopped: boolean}>();
let silence: ReturnType<typeof setTimeout>;

/// Of other work, as after the page came back, it hears only while that goes on.
function hear({publicationId: id, ...work}: PreviewProgress) {
    show(id, work);
    clearTimeout(silence);
    if (!awaited.has(id)) silence = setTimeout(show, 5000, id);
}

export function followPreviews() {
    listen('marketplace-preview-progress', hear);
    // One that runs is called by its title everywhere.
    effect(() => {
        if (runningIds.value.split(',').some(id => id && !previewOf(id))) lookAtPreviews().catch(() => {});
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
export const check = (target: PreviewTarget) => work(target, {verifyOnly: true});

/// Where repairs have put what had changed, by the previews' ids.
export const backups = signal<Record<string, string>>({});

export async function repair(target: PreviewTarget) {
    const folder = (await work(target, {repair: true}))?.backupFolder;
    if (folder) backups.value = {...backups.peek(), [target.publicationId]: folder};
}

export async function stopWork(target: PreviewTarget) {
    const {publicationId: id} = target, mine = awaited.get(id);
    if (mine) mine.isStopped = true;
    if (works.peek()[id]?.phase === 'waiting') show(id);
    else await invoke('cancel_library_move', {gameId: keyOf(target)});
}

/// One whose files have changed can be put right where that is told.
function withRepair(refusal: Refusal, target: PreviewTarget) {
    if (refusal.code === 'preview_repair_needed') refusal.remedy = {label: 'Repair', act: () => repair(target)};
    return refusal;
}
const orRepair = (target: PreviewTarget) => (refusal: Refusal) => Promise.reject(withRepair(refusal, target));

export const play = (target: PreviewTarget) =>
    invoke('marketplace_preview_play', {target}).catch(orRepair(target));

export const copySaves = (target: PreviewTarget, source: string, saves: PreviewSave[]) =>
    invoke('marketplace_preview_copy_saves', {
        target, source, selection: saves.map(({path, sha256, bytes}) => ({path, sha256, bytes})),
    }).catch(orRepair(target));

const words: Record<Work['phase'], string> = {
    'waiting': 'Waits for its turn', 'beginning': 'Getting ready', 'verifying': 'Checking its files',
    'downloading': 'Downloading', 'extracting': 'Unpacking', 'preparing-repair': 'Looking for what has changed',
    'checking-access': 'Putting it in place', 'restoring': 'Putting its files back',
};

export const standing = ({phase, done, total}: Work) =>
    words[phase] + (phase === 'downloading' && total ? `: ${size(done)} of ${size(total)}` : '…');
