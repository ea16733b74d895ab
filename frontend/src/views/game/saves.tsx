import {useAnswer} from '../../core/answer';
import {ago, count, joined, size} from '../../core/words';
import type {Game} from '../../library/games';
import {exportFromCloud} from '../../library/save-archives';
import {
    canTransfer, changeSaves, doubt, download, freeSlot, gameWithSaves, isPlaying, lookAtSaves, nameOf, placeOf,
    playFrom, putBack, saves, slots, upload, type CloudSave, type Older, type Saves, type Slot,
} from '../../library/saves';
import {Button} from '../../parts/button';
import {Row, Setting, Switch} from '../../parts/controls';
import {ask, confirm, thenClose} from '../../parts/dialog';
import {Menu} from '../../parts/menu';
import './saves.css';

const change = (action: string, data: object) => () => changeSaves(action, data);

/// Where the slot's save lies, and whether that is one save or two.
function standing({slot, here, cloud, next, problem, older}: Slot): string {
    if (problem) {
        const others = cloud ? ': then the cloud’s can come here' : older.length ? ': then an older copy can come back' : '';
        return `${problem} Save over it in the game, or delete doomsav${slot}.dsg in its folder${others}.`;
    }
    if (next === 'now') return 'Goes to the cloud now';
    if (next === 'upload')
        return `Goes to the cloud ${saves.value!.deviceSync.sending ? 'as soon as that answers'
            : 'when you next quit in the game’s own menu'}`;
    if (next === 'download') return 'The cloud has a newer one, which comes when you play';
    const {enabled, localSaves} = saves.value!, uploaded = cloud?.updatedAt ? `, ${ago(cloud.updatedAt)}` : '';
    if (here && cloud)
        return here.digest === cloud.digest ? 'On this PC and in the cloud' : `Another save is in the cloud${uploaded}`;
    if (here && next === 'choose') return 'Only on this PC, until you upload it';
    if (here) return enabled ? 'Only on this PC' : 'On this PC';
    return cloud ? `${localSaves ? 'Only in' : 'In'} the cloud${uploaded}` : 'Only older copies';
}

/// Whichever save the player takes, the other one stays among the older copies.
function Transfer({slot}: {slot: Slot}) {
    const {here, cloud, problem, next} = slot;
    if (problem || next === 'now' || !canTransfer(saves.value!) || here?.digest === cloud?.digest) return null;
    const title = here && cloud && 'The other one stays among the older copies' || undefined;
    return (
        <>
            {here && <Button title={title} act={() => upload(slot)}>{cloud ? 'Keep this PC’s' : 'Upload'}</Button>}
            {cloud && (
                <Button title={title} act={() => download(slot)}>{here ? 'Take the cloud’s' : 'Download'}</Button>
            )}
        </>
    );
}

/// Starts the game in its save, which both sides have by then: whatever differs is chosen first.
function PlayFrom({slot}: {slot: Slot}) {
    const {here, cloud, problem} = slot, isChosen = !problem && (!here || here.digest === cloud?.digest);
    return cloud && isChosen && canTransfer(saves.value!) && (
        <Button icon="play" aria-label="Play from this save" act={() => playFrom(slot)} />
    );
}

/// What came of it last.
function lastSync({last, error, sending}: Saves['deviceSync']): string {
    if (error) return error;
    if (!last || last.manual) return 'New ones go up while you play, and newer ones are here before the game starts.';
    return `${joined(', ', `Synced ${ago(last.at)}`, last.uploaded > 0 && `${last.uploaded} went up`,
        last.restored > 0 && `${last.restored} came here`,
        last.pending && `the rest follows ${sending ? 'by itself' : 'with your next game'}`)}.`;
}

/// As they stand now: what the core refuses because something changed can then be tried again.
function OlderCopies({slot}: {slot: number}) {
    const older = slots.value.find(one => one.slot === slot)?.older;
    const take = (one: Older) => thenClose(() => putBack(slot, one));
    const remove = ({data}: Older) => () => confirm('Delete this older copy?', 'The cloud keeps no copy of it.',
        'Delete', change('delete-history', {slot, ...data}));
    return (
        <>
            <p>
                {older?.length ? 'What you put back takes the place of the save in the game, which stays here.'
                    : 'There are none any more.'}
            </p>
            <div>
                {older?.map(one => {
                    const isInCloud = one.action === 'promote-history';
                    return (
                        <Row key={one.key} label={nameOf(one.digest)} hint={joined(' · ',
                            isInCloud ? 'In the cloud' : 'On this PC', one.at ? ago(one.at) : 'the one before',
                            size(one.bytes))}>
                            <span class="buttons">
                                {isInCloud && (
                                    <Button kind="quiet" icon="trash" aria-label="Delete…" onClick={remove(one)} />
                                )}
                                <Button act={take(one)}>Put back</Button>
                            </span>
                        </Row>
                    );
                })}
            </div>
        </>
    );
}

function More({slot}: {slot: Slot}) {
    const {cloud, older} = slot, free = freeSlot();
    if (!cloud && !older.length) return null;
    const {revision} = cloud ?? {}, canChange = cloud && saves.value!.enabled;
    const showOlder = () => ask(`Older copies of ${placeOf(slot.slot).toLowerCase()}`, <OlderCopies slot={slot.slot} />);
    return (
        <Menu label="More" icon="more">
            {older.length > 0 && (
                <Button onClick={showOlder}>{count(older.length, 'older copy', 'older copies')}…</Button>
            )}
            {canChange && free !== undefined && (
                <Button act={change('copy-slot', {slot: slot.slot, revision, destinationSlot: free})}>
                    Copy to {placeOf(free).toLowerCase()} in the cloud
                </Button>
            )}
            {cloud && (
                <Button act={() => exportFromCloud('export', cloud)}>Save the cloud’s as a file…</Button>
            )}
            {canChange && (
                <Button act={change('move-to-recovery', {
                    id: crypto.randomUUID(), slot: slot.slot, previousRevision: revision,
                })}>Take out of the cloud</Button>
            )}
        </Menu>
    );
}

/// Saves that were taken out of their slots, until the player deletes them.
function TakenOut({save}: {save: CloudSave}) {
    const {id, slot, digest, bytes, updatedAt} = save, {enabled} = saves.value!;
    const remove = () => confirm('Delete this save?', 'The cloud keeps no copy of it.', 'Delete',
        change('purge-recovery', {id}));
    return (
        <Row label={nameOf(digest)} hint={joined(' · ', placeOf(slot), updatedAt && ago(updatedAt) || '', size(bytes))}>
            <span class="buttons" inert={isPlaying.value}>
                {enabled && <Button kind="quiet" icon="trash" aria-label="Delete…" onClick={remove} />}
                <Button kind="quiet" icon="downloads" aria-label="Save as a file…"
                    act={() => exportFromCloud('export-recovery', save)} />
                {enabled && (
                    <Button act={change('restore-from-recovery', {id, slot: freeSlot(slot)})}>Put back</Button>
                )}
            </span>
        </Row>
    );
}

export const hasSaves = ({id, entry}: Game) => id === gameWithSaves && !!entry;

export function GameSaves() {
    const {refusal} = useAnswer(lookAtSaves, [isPlaying.value], 30);
    if (!saves.value) return refusal.value ? <section><h2>Saves</h2><p role="alert">{refusal}</p></section> : null;
    const {enabled, deviceSync, recovery, localUnavailable, localTransferUnavailable, localHistoryError} = saves.value;
    const unseen = isPlaying.value ? 'What you save now appears here after the game.' : doubt.value;
    const obstacle = unseen || refusal.value || localUnavailable || localTransferUnavailable || localHistoryError;
    return (
        <section class="settings saves">
            <h2>Saves</h2>
            <Setting label="Keep saves in the cloud" hint="Then they can be had on your other PCs too.">
                <Switch isOn={enabled} change={enabled => changeSaves('configure', {enabled})} />
            </Setting>
            {enabled && (
                <Setting label="Sync when I play" hint={lastSync(deviceSync)}>
                    <Switch isOn={deviceSync.automatic} change={enabled => changeSaves('set-device-sync', {enabled})} />
                </Setting>
            )}
            {obstacle && <p role="status" class="soft">{obstacle}</p>}
            {slots.value.map(slot => (
                <Row key={slot.slot} label={slot.name}
                    hint={joined(' · ', placeOf(slot.slot), !unseen && standing(slot))}>
                    <span class="buttons" inert={isPlaying.value}>
                        <Transfer slot={slot} />
                        <PlayFrom slot={slot} />
                        <More slot={slot} />
                    </span>
                </Row>
            ))}
            {!slots.value.length && !obstacle && <p class="soft">What you save in the game appears here.</p>}
            {!!recovery?.length && <h2>Taken out of the cloud</h2>}
            {recovery?.map(save => <TakenOut key={save.id} save={save} />)}
        </section>
    );
}
