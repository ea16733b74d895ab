import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import {isFinished} from '../../core/job-status';
import type {GameStorage, Integrity, MeasuredVersion, StorageLocation, UpdatePolicy} from '../../core/records';
import {go, prepareTurn} from '../../core/route';
import {changeRecord, downloads, entryOf, releases} from '../../core/state';
import {count, joined, path, size} from '../../core/words';
import {GreyUntil} from '../../game-parts/at-rest';
import {WorkProgress} from '../../game-parts/game-work';
import {JobButtons, JobProgress} from '../../game-parts/job';
import {isInUse, lastWork} from '../../library/game-work';
import type {Game} from '../../library/games';
import {importProgram, repairGame} from '../../library/play';
import {areGoingUp, doubt, gameWithSaves, unsettledOf} from '../../library/saves';
import {Button} from '../../parts/button';
import {Row, Select, Setting, Switch} from '../../parts/controls';
import {ask, closeDialog, confirm, prepareQuestion, thenClose} from '../../parts/dialog';
import {tell} from '../../parts/toast';
import {Backups} from '../backups';
import {OwnFilesFirst} from './picture';
import {hasCaptures} from '../../captures/recordings';
import {ReleaseChannel} from './openttd-channel';

const modes = [
    ['manual', 'When I ask'], ['on-launch', 'When I start the game'], ['automatic', 'By itself'],
    ['priority', 'By itself, before others'],
] as const;

const duringPlay = [
    ['inherit', 'As in the settings'], ['allow', 'Goes on'], ['pause', 'Pauses'],
] as const;

const changePolicy = (gameId: string, change: Partial<UpdatePolicy>) => changeRecord(() =>
    invoke('set_game_update_policy', {gameId, value: {...entryOf.value.get(gameId)!.updates, ...change}}));

function Updates({game}: {game: Game}) {
    const {updates} = game.entry!;
    const change = (change: Partial<UpdatePolicy>) => changePolicy(game.id, change);
    return (
        <section class="settings">
            <h2>Update policy</h2>
            <Setting label="Install updates">
                <Select value={updates.mode} options={modes} change={mode => change({mode})} />
            </Setting>
            <Setting label="Hold this version">
                <Switch isOn={updates.hold} change={hold => change({hold})} />
            </Setting>
            <Setting label="While this game runs, downloading">
                <Select value={updates.duringPlay} options={duringPlay} change={duringPlay => change({duringPlay})} />
            </Setting>
        </section>
    );
}

/// Whether the files are still as they were installed.
function Check({gameId, isManaged}: {gameId: string; isManaged: boolean}) {
    const found = useSignal<Integrity | null>(null), repairing = useSignal('');
    const job = downloads.value.find(({id}) => id === repairing.value);
    const verify = async () => {
        found.value = await invoke('verify_game', {gameId});
    };
    const repair = () => repairGame(gameId, job => {
        repairing.value = job;
        found.value = null;
    });
    return (
        <>
            <Row label="Condition" hint={isManaged ? 'Repairing installs this version again.'
                : 'Tells whether its program is still the one that you added.'}>
                <span class="buttons">
                    {job && !isFinished(job) ? <JobButtons job={job} />
                        : isManaged && (
                            <Button icon="refresh" act={repair} disabled={isInUse(gameId)}>Repair</Button>
                        )}
                    <Button icon="check" act={verify} disabled={isInUse(gameId)}>Check the files</Button>
                </span>
            </Row>
            {job && <div class="work"><JobProgress job={job} /></div>}
            {found.value && <Findings found={found.value} />}
        </>
    );
}

function Findings({found: {missing, changed, healthy, checked}}: {found: Integrity}) {
    const isWhole = healthy === checked;
    return (
        <div role="status" class={isWhole ? 'good' : 'reason'}>
            {count(checked, 'file')} checked, {isWhole ? 'all' : healthy} as installed.
            <ul>
                {missing.map(name => <li key={name}>{name} is missing</li>)}
                {changed.map(name => <li key={name}>{name} was changed</li>)}
            </ul>
        </div>
    );
}

/// An update or a repair keeps what it replaced for a while, which may be the same version.
const roomOf = ({version, role, packageBytes, otherBytes}: MeasuredVersion) =>
    `${version}${role === 'Previous' ? ', kept from before' : ''}: ${size(packageBytes)} installed, `
        + `${size(otherBytes)} of your own`;

/// How much room each version takes up; measuring takes a moment, so only when the player asks.
function Measure({gameId, recordedBytes}: {gameId: string; recordedBytes: number}) {
    const versions = useSignal<MeasuredVersion[]>([]);
    const measure = async () => {
        versions.value = await invoke('measure_game_storage', {gameId});
    };
    const parts = versions.value.map((version, at) => <div key={at}>{roomOf(version)}</div>);
    return (
        <Row label="Size" hint={parts.length ? parts : size(recordedBytes)}>
            {!parts.length && <Button act={measure}>Measure</Button>}
        </Row>
    );
}

/// The moves of which the player has read how they ended.
const readEnds = new Set<number>();

/// What the player may want back, or delete.
function LeftFiles({storage}: {storage: GameStorage}) {
    const {earlierFiles, areEarlierFilesAway, areEarlierFilesSettled, replacedFiles, leftByRepairs, leftByMoves}
        = storage;
    const places = (paths: string[]) => joined(' and ', ...paths.map(path)), yours = 'Your files from before';
    const wayBack = areEarlierFilesSettled ? ''
        : `${areEarlierFilesAway ? 'Once that disk is connected, “' : '“'}Repair” brings back what there is room for. `;
    const notes = [
        [yours, earlierFiles && `In ${path(earlierFiles)}. ${wayBack}`
            + 'Links, and files and folders whose names the game uses again, stay there: copy those yourself.'],
        [yours, replacedFiles && 'What you had changed and a newer copy replaced lies in '
            + `${path(replacedFiles)}. Without its ending “.tolvu-backup”, a file can go back to its place.`],
        [yours, leftByRepairs && 'Files of the game that you had changed were replaced, and there was no room for a '
            + `copy. Yours are still in ${places(leftByRepairs)}.`],
        ['Copies of your files', leftByMoves && `Moves left them in ${places(leftByMoves)}. `
            + 'The game no longer uses them: delete what you do not need.'],
    ];
    return notes.map(([label, hint]) => hint && <Row key={hint} label={label} hint={hint} />);
}

/// For a game whose files cannot be reached.
function DiskAway({game: {id: gameId, title}}: {game: Game}) {
    const takeOut = () => confirm(`Remove ${title} from the library?`,
        'Its files stay on that disk. Your saves come back when you install it again and the disk is connected.',
        'Remove', () => invoke('remove_game', {gameId}));
    return (
        <Row label="Its disk is not connected"
            hint="Connect it again, or remove the game from the library and restore a backup of it on another disk.">
            <Button onClick={takeOut} disabled={isInUse(gameId)}>Remove from the library…</Button>
        </Row>
    );
}

const folderName = ({path, available}: StorageLocation) => (available ? path : `${path} (not connected)`);

/// Which library folder holds the game, and its way into another. How a move ended is told until the player goes on.
function Place({game}: {game: Game}) {
    const {id: gameId, entry} = game, move = lastWork(gameId, 'move'), isMoving = move?.state === 'running';
    const {answer: storage, refusal, look} =
        useAnswer(() => invoke('game_library_storage', {gameId}), [gameId, isMoving, entry!.executable]);
    useEffect(() => () => {
        if (move && !isMoving) readEnds.add(move.began);
    }, [move?.began, isMoving]);
    if (!storage.value) return <Row label="Library folder" hint={refusal.value || '…'} />;
    const {location, locations} = storage.value;
    const moveTo = (location: string) => invoke('move_library_game', {gameId, location}).then(look);
    const here = locations.find(({id}) => id === location), others = locations.filter(one => one !== here);
    return (
        <>
            {here?.available === false && <DiskAway game={game} />}
            <LeftFiles storage={storage.value} />
            <Setting label="Library folder" hint={path(here?.path ?? '')}>
                {!isInUse(gameId) && others.length > 0 && (
                    <Select label="Move to" value="" change={moveTo}
                        options={others.map(one => [one.id, folderName(one)] as const)} />
                )}
            </Setting>
            {move && isMoving && <WorkProgress work={move} />}
            {move && !isMoving && !readEnds.has(move.began) && (
                <p role="status" class={move.state === 'failed' ? 'reason' : 'soft'}>{move.message}</p>
            )}
        </>
    );
}

/// Another PC has only the saves in the cloud.
function onlyHere(id: string): string {
    if (id === gameWithSaves && areGoingUp.value) return ' Its last saves still go to the cloud: wait a moment.';
    if (id === gameWithSaves && doubt.value) return ` ${doubt.value}`;
    const unsettled = unsettledOf(id);
    return unsettled ? ` ${unsettled.text}: see to that first, in Progress.` : '';
}

/// The page of a game that the launcher does not know goes with it, and with it what was noted and captured there.
const whatGoesWith = (id: string) => ' Its play time, notes and tags go with it.'
    + (hasCaptures(id) ? ' Its captures stay on the overlay’s Captures tab.' : '');

async function uninstall(gameId: string) {
    const turn = prepareTurn();
    tell(await invoke('uninstall_game', {gameId}));
    turn(() => {
        go(`/game/${gameId}`);                                // the page about its files went with them
        document.querySelector('main')?.scrollTo(0, 0);
    });
}

async function remove({id, title, entry}: Game) {
    const turn = prepareTurn();
    await invoke('remove_game', {gameId: id});
    if (!entry!.custom) return;
    turn(() => go('/'));
    tell(`${title} left your library.`);
}

/// Asks before a game goes: its program files, or only its place in the library where they are the player's own.
export const leave = (game: Game) => (game.entry!.managed ? confirm(
    `Uninstall ${game.title}?`,
    'Its program files go. Saves, and files that you changed or added, stay for when you install it again.'
        + onlyHere(game.id),
    'Uninstall', () => uninstall(game.id),
) : confirm(
    `Remove ${game.title}?`,
    <>
        It leaves the library. Nothing on the disk is deleted.{game.entry!.custom && whatGoesWith(game.id)}
        <OwnFilesFirst gameId={game.id} />
    </>,
    'Remove', () => remove(game),
));

/// Asked when the earlier version is there already.
const askToHold = (gameId: string, version: string) => ask(`${version} is back`, (
    <>
        <p>Updates would bring the newer one again. They do not while you hold this version, see “Update policy”.</p>
        <footer>
            <Button onClick={closeDialog}>Not now</Button>
            <Button kind="primary" autofocus act={thenClose(() => changePolicy(gameId, {hold: true}))}>Hold this version</Button>
        </footer>
    </>
));

/// The ways back: to an earlier version, or out of the library.
function Leave({game}: {game: Game}) {
    const {id, title, entry} = game, earlier = entry!.earlierVersion, isHeld = entry!.updates.hold;
    const isCopy = earlier === entry!.versionLabel;           // and differs in what the player saved
    const goBack = async (earlier: string) => {
        const pose = prepareQuestion();
        await invoke('rollback_game', {gameId: id});
        if (isCopy) return void tell(`${title} now uses the saves of its other copy.`);
        if (earlier === releases.value[id]?.tag) return;      // no newer one is known
        pose(`${title}: ${earlier} is back. Hold this version?`, () => askToHold(id, earlier));
    };
    return (
        <>
            {earlier && (
                <Row label="Installed before"
                    hint={isHeld ? `${earlier}. The version that you have is held.`
                        : isCopy ? `Another copy of ${earlier}, with the saves that you left there. `
                            + 'What you saved since then stays with this one.'
                        : `${earlier}. What was saved in the game’s folder since then stays with this version.`}>
                    {!isHeld && (
                        <Button icon="back" act={() => goBack(earlier)} disabled={isInUse(id)}>Go back to it</Button>
                    )}
                </Row>
            )}
            <Row label={entry!.managed ? 'Uninstall' : 'Remove from the library'}
                hint={entry!.managed ? 'Saves and files of your own stay for a new install.'
                    : 'Nothing on the disk is deleted.'}>
                <Button kind="danger" icon="trash" onClick={() => leave(game)} disabled={isInUse(id)}>
                    {entry!.managed ? 'Uninstall…' : 'Remove…'}
                </Button>
            </Row>
        </>
    );
}

export function GameFiles({game}: {game: Game}) {
    const {id} = game, {managed, executable, arguments: words} = game.entry!;
    return (
        <div class="sheet">
            <GreyUntil gameId={id} />
            {managed && <Updates game={game} />}
            {managed && id === 'openttd' && <ReleaseChannel game={game} />}
            <section class="settings">
                <h2>Files</h2>
                <Row label={managed ? 'Installed by the launcher' : 'Your own copy'} hint={path(executable)}>
                    <span class="buttons">
                        {!managed && (
                            <Button icon="refresh" title="Accepts its program as it is now, or another one"
                                act={() => importProgram(id)} disabled={isInUse(id)}>Review executable</Button>
                        )}
                        <Button icon="folder" act={() => invoke('open_folder', {gameId: id})}>Browse files</Button>
                    </span>
                </Row>
                {words.length > 0 && (
                    <Row label="Starts with arguments" hint={words.join(' ')}>
                        <a class="button plain" href={`#/game/${id}/launch`}>Edit in Launch options</a>
                    </Row>
                )}
                {managed && <Place game={game} />}
                {managed && <Measure {...game.entry!} />}
                <Check gameId={id} isManaged={managed} />
                {managed && <Backups gameId={id} />}
                <Leave game={game} />
            </section>
        </div>
    );
}
