import {ago, joined} from '../../core/words';
import type {Game} from '../../library/games';
import {
    exportFromCloud, exportSaves, gamesWithArchives, openArchive, takeOut, type ArchivedSave, type Review,
} from '../../library/save-archives';
import {gameWithSaves, placeOf, saves} from '../../library/saves';
import {Button} from '../../parts/button';
import {Row} from '../../parts/controls';
import {ask, thenClose} from '../../parts/dialog';

function Archive({gameId, review}: {gameId: string; review: Review}) {
    const take = (save: ArchivedSave, to?: number) => thenClose(() => takeOut(gameId, review, save, to));
    return (
        <>
            <p>Choose the save that you want back. One that is in its place stays among the older copies.</p>
            <div>
                {review.copies.map(save => {
                    const {revision, slot, current, label, updatedAt, occupied, blocked} = save;
                    const free = review.emptySlots.find(empty => empty !== slot);
                    const savedAt = Date.parse(updatedAt);    // as the file tells it, which may be anything
                    return (
                        <Row key={revision} label={label ?? 'Saved game'}
                            hint={joined(' · ', placeOf(slot), !current && 'the one before',
                                savedAt > 0 && ago(savedAt))}>
                            <span class="buttons">
                                {occupied && free !== undefined && (
                                    <Button act={take(save, free)}>To {placeOf(free).toLowerCase()}</Button>
                                )}
                                <Button act={take(save)} disabled={blocked}>Put back</Button>
                            </span>
                        </Row>
                    );
                })}
            </div>
        </>
    );
}

export const hasSaveFiles = ({id, entry}: Game) => gamesWithArchives.includes(id) && !!entry;

export function SaveFiles({game: {id}}: {game: Game}) {
    const open = async () => {
        const review = await openArchive(id);
        if (review) ask('Saves in this file', <Archive gameId={id} review={review} />);
    };
    return (
        <section class="settings">
            <h2>Saves as files</h2>
            <Row label="All saves on this PC" hint="In one file, for another PC or to keep.">
                <span class="buttons">
                    <Button act={open}>Open a file…</Button>
                    <Button act={() => exportSaves(id)}>Save as a file…</Button>
                </span>
            </Row>
            {id === gameWithSaves && !!saves.value?.saves.length && (
                <Row label="All saves in the cloud" hint="The same kind of file, made of what your account keeps.">
                    <Button act={() => exportFromCloud('export-all')}>Save as a file…</Button>
                </Row>
            )}
        </section>
    );
}
