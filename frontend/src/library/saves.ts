// Saves that the account keeps beside those on this PC. Only Freedoom's first phase has them.
import {computed, signal} from '@preact/signals';
import {invoke} from '../core/api';
import {briefly} from '../core/briefly';
import {keepLatest} from '../core/latest';
import {longWork} from '../core/long-work';
import {list, number, orNone, received, record, text, time} from '../core/received';
import {account, isLoaded, refresh, runningOf} from '../core/state';
import {count} from '../core/words';
import {gameOf} from './games';

export const gameWithSaves = 'freedoom-1';

interface Save {
    slot: number;
    digest: string;
    bytes: number;
    label?: string | null;
}

export interface CloudSave extends Save {
    revision: string;
    updatedAt?: number | null;
    /// Of one that was taken out of its slot.
    id?: string;
}

type LocalSave = Save | {slot: number; error: string};
type Archived = Omit<Save, 'slot'> & {archivedAt: number | null};

/// What the next game does with a slot whose saves differ. "now": the launcher sends the last game's saves.
type Next = 'upload' | 'now' | 'download' | 'choose';

interface DeviceSync {
    automatic: boolean;
    last?: {at: number; uploaded: number; restored: number; pending: boolean; manual: boolean} | null;
    /// By slot. It cannot be told while the game runs.
    next?: Record<string, Next>;
    /// The last game's saves go up by themselves, until the cloud has them.
    sending?: boolean;
    error?: string;
}

/// What the service and this PC have. Lists of this PC are null when its folder cannot be used.
export interface Saves {
    accountKey: string;
    enabled: boolean;
    saves: CloudSave[];
    history?: CloudSave[] | null;
    recovery?: CloudSave[] | null;
    localSaves: LocalSave[] | null;
    previousLocalSaves: LocalSave[] | null;
    localHistory: Record<string, Archived[]> | null;
    localHistoryError: string | null;
    localTransferUnavailable: string | null;
    localUnavailable: string | null;
    deviceSync: DeviceSync;
    /// The last game that was over when they were asked for, by its start.
    lastGame?: number;
}

/// An older copy of a slot, on this PC or in the cloud.
export interface Older {
    key: string;
    digest: string;
    bytes: number;
    at: number | null;
    action: 'restore-local-backup' | 'restore-local-history' | 'promote-history';
    /// What the action is told beside the slot.
    data: object;
}

export interface Slot {
    slot: number;
    name: string;
    here?: Save;
    /// Why the save on this PC cannot be read.
    problem?: string;
    cloud?: CloudSave;
    next?: Next;
    older: Older[];
}

/// As the game's own menu has them.
export const placeOf = (slot: number) => `Page ${Math.floor(slot / 10) + 1}, save ${slot % 10 + 1}`;

const isRead = (save: LocalSave): save is Save => !('error' in save);

/// The cloud knows no names, but this PC does of every save that it has seen since the launcher started.
const names = new Map<string, string>();
export const nameOf = (digest: string) => names.get(digest) ?? 'Saved game';

function learnNames({localSaves, previousLocalSaves, localHistory}: Saves) {
    const saves = [...localSaves ?? [], ...previousLocalSaves ?? []].filter(isRead);
    for (const {digest, label} of [...saves, ...Object.values(localHistory ?? {}).flat()])
        if (label) names.set(digest, label);
}

/// The cloud's older copies can be put back or deleted only while the account keeps saves there.
const olderInCloud = ({enabled, history}: Saves) => (enabled && history || []);

function olderOf(slot: number, saves: Saves, here?: Save, cloud?: CloudSave): Older[] {
    const previous = saves.previousLocalSaves?.filter(isRead).find(one => one.slot === slot);
    const earlier = (saves.localHistory?.[slot] ?? []).filter(({digest}) => digest !== previous?.digest);
    const local = [...previous ? [{...previous, archivedAt: null}] : [], ...earlier];
    return [
        ...local.filter(({digest}) => digest !== here?.digest).map(({digest, bytes, archivedAt: at}): Older => ({
            key: digest, digest, bytes, at, data: {localDigest: here?.digest ?? null, backupDigest: digest},
            action: digest === previous?.digest ? 'restore-local-backup' : 'restore-local-history',
        })),
        ...olderInCloud(saves).filter(one => one.slot === slot).map((one): Older => ({
            key: one.revision, digest: one.digest, bytes: one.bytes, at: one.updatedAt ?? null,
            action: 'promote-history', data: {revision: cloud?.revision ?? null, previousRevision: one.revision},
        })),
    ];
}

/// Every slot that has something, in the game's order.
export function slotsOf(saves: Saves): Slot[] {
    learnNames(saves);
    const used = new Set([...saves.localSaves ?? [], ...saves.previousLocalSaves ?? [], ...saves.saves,
        ...olderInCloud(saves)].map(({slot}) => slot).concat(Object.keys(saves.localHistory ?? {}).map(Number)));
    return [...used].sort((a, b) => a - b).map(slot => {
        const local = saves.localSaves?.find(one => one.slot === slot);
        const here = local && isRead(local) ? local : undefined;
        const cloud = saves.saves.find(one => one.slot === slot), newest = here ?? cloud;
        return {
            slot, here, cloud, next: nextOf(saves, slot), older: olderOf(slot, saves, here, cloud),
            problem: local && !isRead(local) ? local.error : undefined,
            name: newest ? nameOf(newest.digest) : local ? 'Another file' : 'Empty',
        };
    });
}

/// Not once it has failed: the launcher tries again by itself, but the player may want to see to it.
const isGoingUp = ({sending, last}: DeviceSync) => !!sending && !last?.pending;
const nextOf = ({deviceSync}: Saves, slot: number) => {
    const next = deviceSync.next?.[slot];
    return next === 'upload' && isGoingUp(deviceSync) ? 'now' : next;
};

const latest = signal<Saves | null>(null);
export const saves = computed(() => (latest.value?.accountKey === account.value?.accountKey ? latest.value : null));
export const slots = computed(() => (saves.value ? slotsOf(saves.value) : []));

/// What the player should know before he plays again, and the same for where there is little room. A save that he took
/// out of the cloud leaves nothing to choose.
export function unsettledIn(slots: Slot[]): {text: string; brief: string; isConflict: boolean} | null {
    const toChoose = slots.filter(({next, here, cloud}) => next === 'choose' && here && cloud).length;
    const waiting = slots.filter(({next}) => next === 'upload').length;
    if (toChoose)
        return {text: `${count(toChoose, 'save')} changed here and in the cloud`, brief: 'Choose a save', isConflict: true};
    return waiting ? {text: `${count(waiting, 'save')} not in the cloud yet`, brief: 'Saves to upload', isConflict: false}
        : null;
}
export const unsettled = computed(() => unsettledIn(slots.value));
export const areGoingUp = computed(() => slots.value.some(({next}) => next === 'now'));

const isSynced = () => saves.value?.deviceSync.automatic;
const lastGame = () => gameOf(gameWithSaves).activity?.sessions[0]?.startedAt;

/// What the player has to know as long as the service has not answered since he played: there may be a new save.
export const doubt = computed(() => (isLoaded.value && saves.value?.enabled && saves.value.lastGame !== lastGame()
    ? 'What you saved last may be on this PC only.' : ''));

longWork({
    endsWith: 'session',
    loss: () => {
        const {title} = gameOf(gameWithSaves);
        if (areGoingUp.value)
            return `The last saves of ${title} are not in the cloud yet. Until you are back here, your other PCs have `
                + 'older ones.';
        return isSynced() && doubt.value && `${doubt.value} The cloud has not answered since you played ${title}.`;
    },
    look: async () => {
        if (!isSynced()) return;
        await refresh();                                      // a hidden window does not know of the last game
        await briefly(lookAtSaves());
    },
});

/// Only one game has saves in the cloud.
export const unsettledOf = (gameId: string) => (gameId === gameWithSaves ? unsettled.value : null);

/// The place in the cloud that is free: this one, or else the first.
export function freeSlot(wanted?: number): number | undefined {
    const used = new Set(saves.value?.saves.map(({slot}) => slot));
    const all = Array.from({length: 64}, (_, place) => Math.floor(place / 8) * 10 + place % 8);
    return [...wanted === undefined ? [] : [wanted], ...all].find(slot => !used.has(slot));
}

const ask = (action: string, data: object = {}) =>
    invoke('cloud_saves_request', {action, data: {accountKey: account.value?.accountKey, ...data}});

const inCloud = list(record<CloudSave>({
    slot: number, digest: text, bytes: number, revision: text, updatedAt: orNone(time),
}));

/// Its files are then the game's alone, and nobody compares them with the cloud.
export const isPlaying = computed(() => runningOf.value.has(gameWithSaves));

export const lookAtSaves = keepLatest(latest, async () => {
    const parts = {saves: inCloud, history: orNone(inCloud), recovery: orNone(inCloud)}, played = lastGame();
    const answer = received<Saves>(await ask('status'), parts), before = saves.value, {enabled, deviceSync} = answer;
    return before && isPlaying.value ? {...before, enabled, deviceSync} : {...answer, lastGame: played};
});

/// Whatever comes of it, the player then sees how things stand. A refusal shows before that: the service may be silent.
export async function changeSaves(action: string, data: object) {
    const look = () => lookAtSaves().catch(() => null);
    try {
        const answer = await ask(action, data);
        await look();
        return answer;
    } catch (refusal) {
        void look();
        throw refusal;
    }
}

export const canTransfer = ({enabled, localUnavailable, localTransferUnavailable}: Saves) =>
    enabled && !localUnavailable && !localTransferUnavailable;

/// By this, the core knows that the player saw just these saves.
const seen = ({slot, here, cloud}: Slot) =>
    ({slot, revision: cloud?.revision ?? null, localDigest: here?.digest ?? null});
export const upload = (slot: Slot) => changeSaves('upload', seen(slot));
export const download = (slot: Slot) => changeSaves('restore', seen(slot));

/// Starts the game with the cloud's save.
export async function playFrom(slot: Slot) {
    await changeSaves('resume', {...seen(slot), digest: slot.cloud!.digest});
}

/// Into the slot on this PC. An older copy of the cloud becomes its newest one on the way, if this PC can take it.
export async function putBack(slot: number, {action, digest, data}: Older) {
    const now = () => slots.value.find(one => one.slot === slot)!;
    const comesHere = action === 'promote-history' && canTransfer(saves.value!);
    await changeSaves(action, {slot, ...data, ...comesHere && {localDigest: now().here?.digest ?? null}});
    if (comesHere && now().cloud?.digest === digest) await download(now());
}
