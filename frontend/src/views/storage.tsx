import {useAnswer} from '../core/answer';
import {invoke, Refusal} from '../core/api';
import type {MediaCache, StorageLocation} from '../core/records';
import {entries} from '../core/state';
import {path, size} from '../core/words';
import {WorkList} from '../game-parts/game-work';
import {going, isDownload} from '../library/game-work';
import {gameOf} from '../library/games';
import {mediaCache} from '../library/media';
import {Button} from '../parts/button';
import {Empty, Row} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {RestoreButton} from './backups';
import './storage.css';

/// A drive at a glance: the library's share, what else is on it, and what is free.
function Drive({location}: {location: StorageLocation}) {
    const {recordedBytes, freeBytes, totalBytes} = location;
    if (freeBytes === null || !totalBytes) return null;
    const part = (bytes: number) => ({width: `${(bytes / totalBytes) * 100}%`});
    return (
        <div class="drive" role="img" aria-label={`${size(freeBytes)} of ${size(totalBytes)} free`}>
            <i style={part(recordedBytes)} />
            <i style={part(Math.max(0, totalBytes - freeBytes - recordedBytes))} />
        </div>
    );
}

/// The library's own folder in a place bears the same name everywhere; the place tells them apart.
const nameOf = ({id, path}: StorageLocation) => (id === 'app' ? 'Main library' : path.split('/').at(-2) || path);

/// Pictures and videos of games: those that the player keeps, and what was seen lately.
function MediaRoom({cache: {bytes, kept}, look}: {cache: MediaCache; look: () => Promise<void>}) {
    const clear = () => mediaCache('clear').finally(look);
    const askFirst = () => confirm('Clear pictures and videos', 'What you keep offline goes too.', 'Clear', clear);
    return (
        <Row label="Pictures and videos from the catalogue" hint={`${size(bytes)}, seen lately or kept offline`}>
            {kept.length ? <Button onClick={askFirst}>Clear…</Button> : <Button act={clear}>Clear</Button>}
        </Row>
    );
}

interface FolderProps {
    location: StorageLocation;
    isDefault: boolean;
    choose: () => Promise<unknown>;
}

function Folder({location, isDefault, choose}: FolderProps) {
    const {available, recordedBytes, freeBytes} = location;
    return (
        <li>
            <strong>{nameOf(location)}</strong>
            <small>{path(location.path)}</small>
            <Drive location={location} />
            <small>
                {available ? `${size(recordedBytes)} of games, ${size(freeBytes ?? 0)} free`
                    : `Not connected; ${size(recordedBytes)} of games`}
            </small>
            {!isDefault ? <Button kind="quiet" disabled={!available} act={choose}>Install new games here</Button>
                : available ? <small class="good">New games go here</small>
                    : <small class="reason">New games cannot go here: choose another folder for them</small>}
        </li>
    );
}

/// The core knows a copy of a library that it has already, and its refusal names that one.
async function addFolder(known: StorageLocation[]) {
    try {
        await invoke('choose_library_storage');
    } catch (refusal) {
        const {message, about} = refusal as Refusal, moved = known.find(({id}) => id === about);
        throw !moved ? refusal : new Refusal(`${message} This one is a copy of your library `
            + `“${nameOf(moved)}”, which lies at ${path(moved.path)}.`);
    }
}

function GamesBySize() {
    const largest = entries.value.filter(entry => entry.recordedBytes)
        .sort((a, b) => b.recordedBytes - a.recordedBytes);
    return largest.length > 0 && (
        <section>
            <h2>Installed games by size</h2>
            <ol class="sizes">
                {largest.map(({gameId, recordedBytes}) => (
                    <li key={gameId}>
                        <a href={`#/game/${gameId}/files`}>
                            <span dir="auto">{gameOf(gameId).title}</span>
                            <i style={{width: `${(recordedBytes / largest[0].recordedBytes) * 100}%`}} />
                            <small>{size(recordedBytes)}</small>
                        </a>
                    </li>
                ))}
            </ol>
        </section>
    );
}

export function Storage() {
    const {answer, refusal, look} = useAnswer(async () => {
        const media = mediaCache('summary').catch(() => null);
        return {...await invoke('library_storage'), media: await media};
    }, [entries.value]);
    if (!answer.value)
        return refusal.value && <Empty title="Storage cannot be shown"><p role="alert">{refusal}</p></Empty>;
    const {locations, defaultLocation, downloadCacheBytes, clearableCacheBytes, media} = answer.value;
    return (
        <div class="page">
            <header class="page-head">
                <h1>Storage</h1>
                <small />
                <RestoreButton />
                <Button icon="plus" act={() => addFolder(locations).finally(look)}>Add a library folder…</Button>
            </header>
            <WorkList works={going.value.filter(work => !isDownload(work))} />
            <ul class="locations">
                {locations.map(location => (
                    <Folder key={location.id} location={location} isDefault={location.id === defaultLocation}
                        choose={() => invoke('set_default_library_storage', {id: location.id}).finally(look)} />
                ))}
            </ul>
            {downloadCacheBytes > 0 && (
                <Row label="Downloaded packages"
                    hint={`${size(downloadCacheBytes)} kept${clearableCacheBytes ? '' : ' for unfinished downloads'}`}>
                    {clearableCacheBytes > 0 && (
                        <Button act={() => invoke('clear_downloads').finally(look)}>
                            Free {size(clearableCacheBytes)}
                        </Button>
                    )}
                </Row>
            )}
            {!!media?.bytes && <MediaRoom cache={media} look={look} />}
            <GamesBySize />
        </div>
    );
}
