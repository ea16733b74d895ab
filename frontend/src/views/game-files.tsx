import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {invoke} from '../core/api';
import type {GameStorage, Integrity, MeasuredVersion, StorageLocation, UpdatePolicy} from '../core/records';
import {refresh} from '../core/state';
import {count, size} from '../core/words';
import type {Game} from '../library/games';
import {Button} from '../parts/button';
import {Progress, Select, Setting, Switch} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {tell} from '../parts/toast';

const modes = [
    ['manual', 'When I ask'], ['on-launch', 'When I start the game'], ['automatic', 'By itself'],
    ['priority', 'By itself, before others'],
] as const;

const duringPlay = [
    ['inherit', 'As in the settings'], ['allow', 'Goes on'], ['pause', 'Pauses'],
] as const;

function Updates({game}: {game: Game}) {
    const {updates} = game.entry!;
    const change = async (change: Partial<UpdatePolicy>) => {
        await invoke('set_game_update_policy', {gameId: game.id, value: {...updates, ...change}});
        await refresh();
    };
    return (
        <section class="settings">
            <h2>Updates</h2>
            <Setting label="Install updates">
                <Select value={updates.mode} options={modes} change={mode => change({mode})} />
            </Setting>
            <Setting label="Stay at this version">
                <Switch isOn={updates.hold} change={hold => change({hold})} />
            </Setting>
            <Setting label="While this game runs, downloading">
                <Select value={updates.duringPlay} options={duringPlay} change={duringPlay => change({duringPlay})} />
            </Setting>
        </section>
    );
}

function Check({gameId}: {gameId: string}) {
    const found = useSignal<Integrity | null>(null);
    const verify = async () => {
        found.value = await invoke('verify_game', {gameId});
    };
    const repair = async () => {
        await invoke('repair_game', {gameId});
        found.value = null;
    };
    const {missing, changed, healthy, checked} = found.value ?? {missing: [], changed: [], healthy: 0, checked: 0};
    return (
        <>
            <div class="buttons">
                <Button icon="check" act={verify}>Check the files</Button>
                <Button icon="refresh" act={repair}>Repair</Button>
            </div>
            {found.value && (
                <div role="status" class={healthy === checked ? 'good' : 'reason'}>
                    {count(checked, 'file')} checked, {healthy === checked ? 'all' : healthy} as installed.
                    <ul>
                        {missing.map(name => <li key={name}>{name} is missing</li>)}
                        {changed.map(name => <li key={name}>{name} was changed</li>)}
                    </ul>
                </div>
            )}
        </>
    );
}

/// Which library folder holds the game, and its way into another.
function Place({gameId}: {gameId: string}) {
    const storage = useSignal<GameStorage | null>(null), versions = useSignal<MeasuredVersion[] | null>(null);
    const refusal = useSignal('');
    const look = () => invoke('game_library_storage', {gameId})
        .then(answer => (storage.value = answer), error => (refusal.value = error.message));
    const isMoving = storage.value?.movement?.state === 'moving';
    useEffect(() => {
        void look();
        const again = isMoving && setInterval(look, 700);
        return () => clearInterval(again || undefined);
    }, [gameId, isMoving]);
    if (!storage.value) return refusal.value ? <p class="soft">{refusal}</p> : null;
    const {location, locations, movement} = storage.value;
    const {bytesCopied, totalBytes} = movement ?? {bytesCopied: 0, totalBytes: 0};
    const nameOf = ({id, path, available}: StorageLocation) =>
        id === location ? 'Move to…' : available ? path : `${path} (not connected)`;
    const move = async (location: string) => {
        await invoke('move_library_game', {gameId, location});
        await look();
    };
    const measure = async () => {
        versions.value = await invoke('measure_game_storage', {gameId});
    };
    return (
        <>
            <Setting label="Library folder" hint={locations.find(({id}) => id === location)?.path}>
                {!isMoving && locations.length > 1 && (
                    <Select label="Move to" value={location} change={move}
                        options={locations.map(one => [one.id, nameOf(one)] as const)} />
                )}
            </Setting>
            {movement && (
                <div class="head-job">
                    <div class="job-progress">
                        {isMoving && <Progress label="Moving" share={bytesCopied / (totalBytes || 1)} />}
                        <small class={movement.state === 'failed' ? 'reason' : ''}>
                            {isMoving ? `Moving: ${size(bytesCopied)} of ${size(totalBytes)}` : movement.message}
                        </small>
                    </div>
                    {movement.canCancel && (
                        <Button act={() => invoke('cancel_library_move', {gameId}).then(look)}>Cancel</Button>
                    )}
                </div>
            )}
            {versions.value ? (
                <dl class="facts">
                    {versions.value.map(({version, role, packageBytes, otherBytes}) => (
                        <div key={version + role}>
                            <dt>{version}</dt>
                            <dd>{size(packageBytes)} installed, {size(otherBytes)} of your own</dd>
                        </div>
                    ))}
                </dl>
            ) : (
                <Button kind="quiet" act={measure}>Measure what it takes up</Button>
            )}
        </>
    );
}

export function GameFiles({game}: {game: Game}) {
    const {id, title} = game, entry = game.entry!;
    const uninstall = () => confirm(
        `Uninstall ${title}?`, 'Its program files go. Saves, and files that you changed or added, stay where they are.',
        'Uninstall', async () => tell(await invoke('uninstall_game', {gameId: id})));
    const remove = () => confirm(
        `Remove ${title}?`, 'It leaves the library. Nothing on the disk is deleted.', 'Remove',
        () => invoke('remove_game', {gameId: id}));
    return (
        <div class="columns">
            <div>
                <section class="settings">
                    <h2>Files</h2>
                    <div class="setting">
                        <span>
                            {entry.managed ? 'Installed by the launcher' : 'Your own copy'}
                            <small>{entry.executable}</small>
                        </span>
                        <Button icon="folder" act={() => invoke('open_folder', {gameId: id})}>Open folder</Button>
                    </div>
                    {entry.managed && <Place gameId={id} />}
                    <Check gameId={id} />
                </section>
            </div>
            <div>
                {entry.managed && <Updates game={game} />}
                <section>
                    {entry.previousVersions.length > 0 && (
                        <Button icon="back" act={() => invoke('rollback_game', {gameId: id})}>
                            Go back to {entry.previousVersions[0]}
                        </Button>
                    )}
                    {entry.managed ? <Button kind="danger" icon="trash" onClick={uninstall}>Uninstall…</Button>
                        : <Button kind="danger" icon="trash" onClick={remove}>Remove from the library…</Button>}
                </section>
            </div>
        </div>
    );
}
