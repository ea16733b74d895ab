import {signal} from '@preact/signals';
import {invoke, listen} from '../core/api';
import type {StorageProgress} from '../core/records';
import {tell} from '../parts/toast';

/// What is being backed up or restored. It goes on while the player is elsewhere.
export const storing = signal<StorageProgress | null>(null);
listen('tolvu-storage-progress', progress => (storing.value = progress));

async function carryOut(action: () => Promise<string | null>) {
    try {
        const told = await action();
        if (told) tell(told);
    } finally {
        storing.value = null;
    }
}

export const backUp = (gameId: string) => () => carryOut(() => invoke('back_up_game_files', {gameId}));
export const backUpPortable = (gameId: string) => () => carryOut(() => invoke('back_up_portable_game', {gameId}));
export const restore = () => carryOut(() => invoke('restore_game_files'));
