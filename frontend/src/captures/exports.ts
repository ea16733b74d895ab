// Captures that the player saves as files of his own.
import {signal} from '@preact/signals';
import {invoke} from '../core/api';
import {longWork} from '../core/long-work';
import type {Capture, ClipRange, StorageProgress} from '../core/records';
import {inTurn, withAdvice} from './clips';

/// How far it is, with the name by which it is stopped. It goes on when its film is closed.
export const saving = signal<StorageProgress | null>(null);
let isUnderWay = false, isStopped = false;

const hearOf = longWork({
    endsWith: 'session',
    loss: () => !!saving.value
        && `A ${saving.value.total ? 'capture' : 'part of a film'} is being saved. That ends now and has to begin anew.`,
});
hearOf('tolvu-export-progress', progress => isUnderWay && (saving.value = progress));

/// Saves a capture, or a part of a film, where the player says, and answers that. He may also cancel.
export async function exportCapture({id, gameId, kind}: Capture, clip?: ClipRange) {
    const about = {id, gameId, videos: kind !== 'screenshot', clip, includeDestination: true} as const;
    const save = () => {
        isUnderWay = true;
        isStopped = false;
        return invoke('export_game_capture', about);
    };
    try {
        const saved = await (clip ? inTurn(save) : save());
        return saved && saved.destination;
    } catch (refused) {
        if (isStopped) return false;
        throw withAdvice(refused);
    } finally {
        isUnderWay = false;
        saving.value = null;
    }
}

/// Whoever stops one need not be told that it was interrupted.
export async function stopExport() {
    isStopped = true;                                         // the export may answer first
    try {
        await invoke('end_operation', {name: saving.value!.gameId});
    } catch (refused) {
        isStopped = false;
        throw refused;
    }
}
