import {signal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import {invoke, listen} from '../core/api';
import type {StorageProgress} from '../core/records';
import {entryOf} from '../core/state';
import {size} from '../core/words';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {Progress, Row} from '../parts/controls';
import {tell} from '../parts/toast';

/// What is being backed up or restored. It goes on while the player is elsewhere.
const work = signal<StorageProgress | null>(null);
listen('tolvu-storage-progress', progress => (work.value = progress));

async function carryOut(action: () => Promise<string | null>) {
    try {
        const told = await action();
        if (told) tell(told);
    } finally {
        work.value = null;
    }
}

type Kind = 'back_up_game_files' | 'back_up_portable_game';
const backUp = (kind: Kind, gameId: string) => () => carryOut(() => invoke(kind, {gameId}));
const restore = () => carryOut(() => invoke('restore_game_files'));

export const RestoreButton = () => <Button act={restore} disabled={!!work.value}>Restore a backup…</Button>;

/// How far it is, wherever it was begun.
export function BackupProgress() {
    if (!work.value) return null;
    const {gameId, done, total} = work.value;
    return (
        <div class="movement">
            <div class="job-progress">
                <Progress label="Backup" share={total ? done / total : undefined} />
                <small>{gameOf(gameId).title}: {total ? `${size(done)} of ${size(total)}` : 'looking at its files'}</small>
            </div>
            <Button act={() => invoke('cancel_library_move', {gameId})}>Cancel</Button>
        </div>
    );
}

export function Backups({gameId}: {gameId: string}) {
    const {answer: storage, look} = useAnswer(() => invoke('game_library_storage', {gameId}));
    useEffect(() => void look(), [gameId, entryOf.value.get(gameId)?.versionLabel]);
    const isPortable = storage.value?.portableBackup;
    return (
        <>
            <Row label="Backup" hint="All of its files with your saves, in one file. It opens only on this PC.">
                <span class="buttons">
                    <RestoreButton />
                    <Button act={backUp('back_up_game_files', gameId)} disabled={!!work.value}>Back up…</Button>
                </span>
            </Row>
            {storage.value && (
                <Row label="Backup for another PC" hint={isPortable
                    ? 'Your saves and the game as it was released, which is downloaded again for it.'
                    : 'This release has none: its exact build is not among the reviewed ones.'}>
                    {isPortable && (
                        <Button act={backUp('back_up_portable_game', gameId)} disabled={!!work.value}>Back up…</Button>
                    )}
                </Row>
            )}
            <BackupProgress />
        </>
    );
}
