// Two engines come without a game, and the first episode of theirs is free.
import {signal} from '@preact/signals';
import {invoke} from '../core/api';
import {longWork} from '../core/long-work';
import {joined} from '../core/words';
import {gameOf} from './games';

const commands: Record<string, 'install_diablo_shareware' | 'install_rigel_shareware'> = {
    devilutionx: 'install_diablo_shareware',
    rigelengine: 'install_rigel_shareware',
};

/// The games whose episodes are on their way, also while the player is on another page.
export const coming = signal<string[]>([]);

longWork({
    endsWith: 'launcher',
    loss: () => joined('\n', ...coming.value.map(gameId =>
        `Getting the free episode of ${gameOf(gameId).title} is not finished. It ends now and has to begin anew.`)),
});

export const isMissing = async (gameId: string) => gameId in commands && invoke('lacks_free_episode', {gameId});

/// Answers what the player is told.
export async function get(gameId: string): Promise<string> {
    coming.value = [...coming.value, gameId];
    try {
        return await invoke(commands[gameId]);
    } finally {
        coming.value = coming.value.filter(one => one !== gameId);
    }
}
