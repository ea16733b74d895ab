import {useAnswer} from '../core/answer';
import {invoke} from '../core/api';
import {entryOf} from '../core/state';
import {size} from '../core/words';
import {backUp, backUpPortable, restore, storing} from '../library/backups';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {Progress, Row} from '../parts/controls';
import './backups.css';

export const RestoreButton = () => <Button act={restore} disabled={!!storing.value}>Restore a backup…</Button>;

/// How far it is, wherever it was begun.
export function BackupProgress() {
    if (!storing.value) return null;
    const {gameId, done, total} = storing.value;
    return (
        <div class="movement">
            <div class="job-progress">
                <Progress label="Backup" share={total ? done / total : undefined} />
                <small>
                    {gameOf(gameId).title}: {total ? `${size(done)} of ${size(total)}` : 'looking at its files'}
                </small>
            </div>
            <Button act={() => invoke('cancel_library_move', {gameId})}>Cancel</Button>
        </div>
    );
}

export function Backups({gameId}: {gameId: string}) {
    const {answer: storage} = useAnswer(() => invoke('game_library_storage', {gameId}),
        [gameId, entryOf.value.get(gameId)?.versionLabel]);
    const isPortable = storage.value?.portableBackup;
    return (
        <>
            <Row label="Backup" hint="All of its files with your saves, in one file. It opens only on this PC.">
                <span class="buttons">
                    <RestoreButton />
                    <Button act={backUp(gameId)} disabled={!!storing.value}>Back up…</Button>
                </span>
            </Row>
            {storage.value && (
                <Row label="Backup for another PC" hint={isPortable
                    ? 'Your saves and the game as it was released, which is downloaded again for it.'
                    : 'This release has none: its exact build is not among the reviewed ones.'}>
                    {isPortable && (
                        <Button act={backUpPortable(gameId)} disabled={!!storing.value}>Back up…</Button>
                    )}
                </Row>
            )}
            <BackupProgress />
        </>
    );
}
