import {useAnswer} from '../core/answer';
import {invoke} from '../core/api';
import {entryOf} from '../core/state';
import {joined, path} from '../core/words';
import {WorkList} from '../game-parts/game-work';
import {backUp, backUpPortable, going, isInUse, restore} from '../library/game-work';
import {Button} from '../parts/button';
import {Row} from '../parts/controls';

export const RestoreButton = () => <Button act={restore}>Restore a backup…</Button>;

export function Backups({gameId}: {gameId: string}) {
    const {answer: storage} = useAnswer(() => invoke('game_library_storage', {gameId}),
        [gameId, entryOf.value.get(gameId)?.versionLabel]);
    const {portableBackup, savesElsewhere} = storage.value ?? {}, isBusy = isInUse(gameId);
    const elsewhere = savesElsewhere ? `in ${joined(' or ', ...savesElsewhere.map(path))}`
        : 'elsewhere, such as in Documents,';
    return (
        <>
            <Row label="Backup" hint={'All that is in the game’s folder, in one file that opens only on this PC. '
                + `Saves that lie ${elsewhere} are not in it.`}>
                <span class="buttons">
                    <RestoreButton />
                    <Button act={backUp(gameId)} disabled={isBusy}>Back up…</Button>
                </span>
            </Row>
            {storage.value && (
                <Row label="Backup for another PC" hint={portableBackup
                    ? 'The game as it was released, which is downloaded again for it, and the saves in its folder that '
                        + 'end in .sav, .save, .srm or .dsv.'
                    : 'This release has none: its exact build is not among the reviewed ones.'}>
                    {portableBackup && <Button act={backUpPortable(gameId)} disabled={isBusy}>Back up…</Button>}
                </Row>
            )}
            <WorkList works={going.value.filter(work =>
                work.gameId === gameId && (work.kind === 'backup' || work.kind === 'restore'))} />
        </>
    );
}
