// One file with all saves of a game, for another PC or account. Both Freedooms have them.
import {invoke} from '../core/api';
import {tell} from '../parts/toast';
import {changeSaves, gameWithSaves, lookAtSaves, placeOf} from './saves';

export const gamesWithArchives = [gameWithSaves, 'freedoom-2'];

export interface ArchivedSave {
    revision: string;
    slot: number;
    /// Else it is the one before the slot's last.
    current: boolean;
    label: string | null;
    updatedAt: string;
    /// Whether the slot has a save here, and whether that cannot be replaced.
    occupied: boolean;
    blocked: boolean;
}

/// What the player saw of an archive. The core lets one save out of it for each look.
export interface Review {
    id: string;
    copies: ArchivedSave[];
    emptySlots: number[];
}

const ask = (gameId: string, action: string, data: object = {}) =>
    invoke('save_archive_request', {action, data: {gameId, ...data}});

export async function exportSaves(gameId: string) {
    const {exported, copies} = await ask(gameId, 'export-pc-archive') as {exported: boolean; copies: number};
    if (exported) tell(`The file is written. It holds ${copies === 1 ? 'one save' : `${copies} saves`}.`);
}

export const openArchive = (gameId: string) => ask(gameId, 'review-archive') as Promise<Review | null>;

/// Into its own slot, or into an empty one.
export async function takeOut(gameId: string, {id}: Review, {revision}: ArchivedSave, destinationSlot?: number) {
    const action = destinationSlot === undefined ? 'restore-archive' : 'restore-archive-copy';
    const {slot} = await ask(gameId, action, {id, revision, destinationSlot}) as {slot: number};
    tell(`The save is back: ${placeOf(slot).toLowerCase()}.`);
    if (gameId === gameWithSaves) await lookAtSaves().catch(() => null);
}

/// A save of the cloud as a file of its own, or all of them in one.
export async function exportFromCloud(action: 'export' | 'export-recovery' | 'export-all', data: object = {}) {
    const {exported} = await changeSaves(action, data) as {exported: boolean};
    if (exported) tell('The file is written.');
}
