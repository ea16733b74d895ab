import {invoke} from '../core/api';
import {path, place2} from '../core/route';
import {checkRelease, choose, jobOf, pictures, releases, runningOf} from '../core/state';
import {ago, date, duration, joined, size} from '../core/words';
import {Backdrop} from '../cover/backdrop';
import {Cover} from '../cover/cover';
import {gameOf, type Game} from '../library/games';
import {installable, updateFor} from '../library/jobs';
import {play} from '../library/play';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {JobButtons, JobProgress} from '../parts/job';
import {Menu} from '../parts/menu';
import {ReleaseNotes} from '../parts/release-notes';
import {GameFiles} from './game-files';
import {GameLaunch} from './game-launch';
import {GameNotes} from './game-notes';

const importProgram = ({id}: Game) => () => invoke('import_executable', {gameId: id});
const openProject = ({id}: Game) => () => invoke('open_project', {gameId: id});

/// What the player most likely wants to do with a game now. The button that stops a game is never the one that started
/// it, so that Enter pressed twice does not end what it began.
function MainButtons({game}: {game: Game}) {
    const {id, entry, project} = game;
    const release = releases.value[id], files = installable(release);
    const install = (assetId: number) => () => invoke('queue_install', {gameId: id, assetId});
    if (runningOf.value.has(id))
        return <Button key="stop" icon="stop" act={() => invoke('stop_game', {gameId: id})}>Stop</Button>;
    const job = jobOf.value.get(id), update = entry && updateFor(entry, release);
    if (entry) {
        return (
            <>
                <Button kind="primary" icon="play" act={() => play(id)}>Play</Button>
                {update && !job && (
                    <Button icon="downloads" act={install(update.id)}>Update to {release.tag}</Button>
                )}
            </>
        );
    }
    if (job) return null;
    if (files.length)
        return <Button kind="primary" icon="downloads" act={install(files[0].id)}>Install</Button>;
    if (project?.mode !== 'manual' && project?.reviewed)
        return <Button kind="primary" icon="refresh" act={() => checkRelease(id)}>Look for its release</Button>;
    return (
        <>
            <Button kind="primary" icon="external" act={openProject(game)}>Open the project’s page</Button>
            <Button icon="folder" act={importProgram(game)}>Choose its program…</Button>
        </>
    );
}

/// One sentence on what the main button does, or why there is no other.
function hint({id, entry, project}: Game): string {
    const file = installable(releases.value[id])[0];
    if (entry) return '';
    if (file) return `${releases.value[id].tag}, ${size(file.size + (file.dependency?.bytes ?? 0))} to download.`;
    if (!project || project.mode === 'manual') return project?.notes ?? '';
    return project.reviewed ? '' : 'Its distribution review is pending, so it cannot be installed from here yet.';
}

function Toggles({game}: {game: Game}) {
    const {id, choices} = game;
    const toggle = (name: 'favorite' | 'wishlist' | 'pinned' | 'hidden' | 'followed' | 'librarySaved') =>
        () => choose(id, {[name]: !choices[name]});
    const isMissing = !game.entry, file = installable(releases.value[id])[0];
    return (
        <>
            <Button icon="star" class={choices.favorite ? 'on' : ''} aria-pressed={choices.favorite}
                act={toggle('favorite')} aria-label="Favourite"
                title={choices.favorite ? 'No longer a favourite' : 'Make it a favourite'} />
            {isMissing && (
                <Button icon="wishlist" class={choices.wishlist ? 'on' : ''} aria-pressed={choices.wishlist}
                    act={toggle('wishlist')} aria-label="Wishlist"
                    title={choices.wishlist ? 'Take off the wishlist' : 'Put on the wishlist'} />
            )}
            <Menu label="More" icon="more" kind="plain">
                <Button act={toggle('pinned')}>{choices.pinned ? 'Unpin' : 'Pin to the library’s top'}</Button>
                <Button act={toggle('followed')}>
                    {choices.followed ? 'Stop following its releases' : 'Follow its releases'}
                </Button>
                {isMissing && (
                    <Button act={toggle('librarySaved')}>
                        {choices.librarySaved ? 'Take out of the library' : 'Keep in the library'}
                    </Button>
                )}
                <Button act={toggle('hidden')}>{choices.hidden ? 'Show in the library' : 'Hide in the library'}</Button>
                {game.project && (
                    <>
                        <hr />
                        <Button act={() => checkRelease(id)}>Look for a new release</Button>
                        <Button act={openProject(game)}>Open the project’s page</Button>
                        {game.project.guide && (
                            <Button act={() => invoke('open_project', {gameId: id, setupGuide: true})}>
                                Open the setup guide
                            </Button>
                        )}
                        <hr />
                        <Button act={importProgram(game)}>Choose its program…</Button>
                        {isMissing && file && (
                            <Button act={() => invoke('queue_adopt_game', {gameId: id, assetId: file.id})}>
                                Take over an installed copy…
                            </Button>
                        )}
                    </>
                )}
            </Menu>
        </>
    );
}

function Head({game}: {game: Game}) {
    const {id, title, category, project, activity} = game;
    const job = jobOf.value.get(id), running = runningOf.value.get(id), logo = pictures.value[id]?.logo;
    return (
        <header class="game-head">
            <Backdrop id={id} title={title} category={category} />
            <Cover id={id} title={title} category={category} />
            <div>
                <small>{joined(' · ', project?.kind, project?.original, project?.genre) || 'Your own game'}</small>
                <h1>{logo ? <img src={logo} alt={title} /> : title}</h1>
                {project?.text && <p>{project.text}</p>}
                <div class="buttons">
                    <MainButtons game={game} />
                    <Toggles game={game} />
                </div>
                {job ? (
                    <div class="head-job">
                        <JobProgress job={job} />
                        <JobButtons job={job} />
                    </div>
                ) : (
                    <small class={running ? 'good' : ''}>
                        {running ? `Playing for ${duration(running.seconds)}.`
                            : activity?.lastPlayed
                                ? `${duration(activity.totalSeconds)} played, last ${ago(activity.lastPlayed)}.`
                                : hint(game)}
                    </small>
                )}
            </div>
        </header>
    );
}

function Facts({game}: {game: Game}) {
    const {project, entry} = game, release = releases.value[game.id];
    const facts: [string, string | undefined][] = [
        ['You need', project?.requirements],
        ['Developer', project?.developer],
        ['Licence', project?.license],
        ['Latest release', release && joined(', ', release.tag, release.publishedAt && date(release.publishedAt))],
        ['Installing', project?.notes],
        ['Size', entry?.installedBytes ? size(entry.installedBytes) : undefined],
        ['Added', entry && date(entry.addedAt)],
    ];
    return (
        <dl class="facts">
            {facts.map(([name, value]) => value && (
                <div key={name}>
                    <dt>{name}</dt>
                    <dd>{value}</dd>
                </div>
            ))}
        </dl>
    );
}

/// A game that the player stops from here ends with 1.
const endedBadly = (exitCode: number | null) => exitCode !== null && exitCode !== 0 && exitCode !== 1;

/// The last sessions, each as long as its bar.
function Sessions({game}: {game: Game}) {
    const sessions = game.activity?.sessions.slice(0, 8) ?? [];
    const longest = Math.max(...sessions.map(session => session.seconds), 1);
    return sessions.length > 0 && (
        <section>
            <h2>Played</h2>
            <ol class="sessions">
                {sessions.map(({startedAt, seconds, exitCode}) => (
                    <li key={startedAt}>
                        <small>{ago(startedAt)}</small>
                        <i style={{width: `${(seconds / longest) * 100}%`}} />
                        <small>{duration(seconds)}{endedBadly(exitCode) && `, code ${exitCode}`}</small>
                    </li>
                ))}
            </ol>
        </section>
    );
}

function Overview({game}: {game: Game}) {
    const release = releases.value[game.id];
    return (
        <div class="columns">
            <div>
                <Sessions game={game} />
                {release?.body.trim() ? (
                    <section>
                        <h2>What is new in {release.tag}</h2>
                        <ReleaseNotes notes={release.body} />
                    </section>
                ) : !game.activity?.sessions.length && (
                    <p class="soft">{release ? 'This release has no notes.' : 'No release is known yet.'}</p>
                )}
            </div>
            <Facts game={game} />
        </div>
    );
}

const tabs = {
    '': {text: 'Overview', View: Overview, needsEntry: false},
    'notes': {text: 'Notes and pictures', View: GameNotes, needsEntry: false},
    'launch': {text: 'Launch options', View: GameLaunch, needsEntry: true},
    'files': {text: 'Files and updates', View: GameFiles, needsEntry: true},
};

export function GamePage() {
    const game = gameOf(place2.value);
    if (!game.project && !game.entry) return <Empty title="This game is no longer here" />;
    const tab = (path.value.split('/')[3] ?? '') as keyof typeof tabs;
    const {View, needsEntry} = tabs[tab] ?? tabs[''];
    const Shown = needsEntry && !game.entry ? Overview : View;
    return (
        <div class="page game">
            <Head game={game} />
            <nav class="tabs" aria-label={game.title}>
                {Object.entries(tabs).map(([name, {text, needsEntry}]) => (!needsEntry || game.entry) && (
                    <a key={name} href={`#/game/${game.id}${name && `/${name}`}`}
                        aria-current={name === tab ? 'page' : undefined}>{text}</a>
                ))}
            </nav>
            <Shown game={game} />
        </div>
    );
}
