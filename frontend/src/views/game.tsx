import type {ComponentChildren} from 'preact';
import {invoke} from '../core/api';
import type {ProjectPage} from '../core/commands';
import type {PlaySession} from '../core/records';
import {path, place2} from '../core/route';
import {checkRelease, choose, jobOf, pictures, releases, runningOf} from '../core/state';
import {ago, date, duration, joined, size} from '../core/words';
import {Backdrop} from '../cover/backdrop';
import {Cover} from '../cover/cover';
import {gameOf, type Game} from '../library/games';
import {canInstall, installable, updateFor} from '../library/jobs';
import {install, play, startAdvice} from '../library/play';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {JobButtons, JobProgress} from '../parts/job';
import {Menu} from '../parts/menu';
import {ReleaseNotes} from '../parts/release-notes';
import {tell} from '../parts/toast';
import {GameFiles} from './game-files';
import {GameLaunch} from './game-launch';
import {GameNotes} from './game-notes';
import './game.css';

const importProgram = ({id}: Game) => () => invoke('import_executable', {gameId: id});
const openProject = ({id}: Game, page?: ProjectPage) => () => invoke('open_project', {gameId: id, ...page});

async function lookForRelease(id: string) {
    const release = await checkRelease(id);
    tell(`The newest release is ${release.tag}.${installable(release).length ? ''
        : ' It holds nothing that can be installed from here.'}`);
}

/// What the player most likely wants to do with a game now. The button that stops a game is never the one that started
/// it, so that Enter pressed twice does not end what it began.
function MainButtons({game}: {game: Game}) {
    const {id, entry, project} = game, release = releases.value[id], job = jobOf.value.get(id);
    if (runningOf.value.has(id))
        return <Button key="stop" icon="stop" act={() => invoke('stop_game', {gameId: id})}>Stop</Button>;
    if (entry || job) {
        const update = entry && !job && updateFor(entry, release);
        return (
            <>
                {entry && <Button kind="primary" icon="play" act={() => play(id)}>Play</Button>}
                {entry?.canChooseCartridge && (
                    <Button icon="folder" act={() => play(id, 'choose_game_cartridge')}>Choose your ROM…</Button>
                )}
                {job && <JobButtons job={job} />}
                {update && <Button icon="downloads" act={() => install(id, update)}>Update to {release.tag}</Button>}
            </>
        );
    }
    if (project && canInstall(project, release))
        return <Button kind="primary" icon="downloads" act={() => install(id)}>Install</Button>;
    return (
        <>
            {project?.source && (
                <Button kind="primary" icon="external" act={openProject(game)}>Open the project’s page</Button>
            )}
            <Button icon="folder" act={importProgram(game)}>Add your own copy…</Button>
        </>
    );
}

/// One sentence on what the main button does, or why there is no other.
function hint({id, entry, project}: Game): string {
    const release = releases.value[id], [file] = installable(release);
    if (entry) return `${entry.versionLabel || 'It'} is installed.`;
    if (file) return `${release.tag}, ${size(file.size + (file.dependency?.bytes ?? 0))} to download.`;
    if (!project || project.mode === 'manual') return project?.notes ?? '';
    if (!project.reviewed) return 'Its distribution review is pending, so it cannot be installed from here yet.';
    return release ? 'Its newest release holds nothing that can be installed from here.' : project.notes ?? '';
}

function Toggles({game}: {game: Game}) {
    const {id, choices, project} = game;
    const toggle = (name: 'favorite' | 'wishlist' | 'pinned' | 'hidden' | 'followed' | 'librarySaved') =>
        () => choose(id, {[name]: !choices[name]});
    const isMissing = !game.entry, [file] = installable(releases.value[id]);
    return (
        <>
            <Button icon="star" aria-pressed={choices.favorite}
                act={toggle('favorite')} aria-label="Favourite"
                title={choices.favorite ? 'No longer a favourite' : 'Make it a favourite'} />
            {isMissing && (
                <Button icon="wishlist" aria-pressed={choices.wishlist}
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
                {project?.source && (
                    <>
                        <hr />
                        <Button act={() => lookForRelease(id)}>Look for a new release</Button>
                        <Button act={openProject(game)}>Open the project’s page</Button>
                        {project.guide && (
                            <Button act={openProject(game, {setupGuide: true})}>Open the setup guide</Button>
                        )}
                        {project.browser && (
                            <Button act={openProject(game, {browserEdition: true})}>Open the browser edition</Button>
                        )}
                    </>
                )}
                {project && (
                    <>
                        <hr />
                        <Button act={importProgram(game)}>
                            {isMissing ? 'Add your own copy…' : 'Use another copy…'}
                        </Button>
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

/// What a game does now; else how it was played, or what can be done with it.
function Standing({game}: {game: Game}) {
    const {id, activity} = game, job = jobOf.value.get(id), running = runningOf.value.get(id);
    if (job) return <JobProgress job={job} />;
    if (running) return <small class="good">Playing for {duration(running.seconds)}.</small>;
    const advice = startAdvice(activity?.sessions[0]?.exitCode);
    if (advice) return <p role="alert" class="reason">{advice}</p>;
    return (
        <small>
            {activity?.lastPlayed ? `${duration(activity.totalSeconds)} played, last ${ago(activity.lastPlayed)}.`
                : hint(game)}
        </small>
    );
}

function Head({game}: {game: Game}) {
    const {id, title, category, project} = game, logo = pictures.value[id]?.logo;
    return (
        <header class="game-head">
            <Backdrop id={id} title={title} category={category} />
            <Cover id={id} title={title} category={category} />
            <div>
                <small>{joined(' · ', project?.kind, project?.original, project?.genre) || 'Your own game'}</small>
                <h1 class={title.length > 40 ? 'long' : ''}>{logo ? <img src={logo} alt={title} /> : title}</h1>
                {project?.text && <p>{project.text}</p>}
                <div class="buttons">
                    <MainButtons game={game} />
                    <Toggles game={game} />
                </div>
                <div class="game-standing"><Standing game={game} /></div>
            </div>
        </header>
    );
}

function Facts({game}: {game: Game}) {
    const {project, entry} = game, release = releases.value[game.id], site = project?.homepage ?? project?.source;
    const facts: [string, ComponentChildren][] = [
        ['You need', project?.requirements],
        ['Developer', project?.developer],
        ['Website', site && <a href={site}>{new URL(site).host.replace('www.', '')}</a>],
        ['Licence', project?.license],
        ['Latest release', release && joined(', ', release.tag, release.publishedAt && date(release.publishedAt))],
        ['Size', !!entry?.installedBytes && size(entry.installedBytes)],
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
function Sessions({sessions}: {sessions: PlaySession[]}) {
    const longest = Math.max(...sessions.map(session => session.seconds), 1);
    return sessions.length > 0 && (
        <section>
            <h2>Played</h2>
            <ol class="sessions">
                {sessions.map(({startedAt, seconds, exitCode}) => (
                    <li key={startedAt}>
                        <small>{ago(startedAt)}</small>
                        <i style={{width: `${(seconds / longest) * 100}%`}} />
                        <small title={endedBadly(exitCode) ? `It ended with code ${exitCode}` : undefined}>
                            {duration(seconds)}{endedBadly(exitCode) && ', then a fault'}
                        </small>
                    </li>
                ))}
            </ol>
        </section>
    );
}

function Overview({game}: {game: Game}) {
    const release = releases.value[game.id], sessions = game.activity?.sessions.slice(0, 8) ?? [];
    const hasNotes = !!release?.body.trim();
    return (
        <div class="columns">
            {(hasNotes || sessions.length > 0) && (
                <div>
                    <Sessions sessions={sessions} />
                    {hasNotes && (
                        <section>
                            <h2>What is new in {release.tag}</h2>
                            <ReleaseNotes notes={release.body} />
                        </section>
                    )}
                </div>
            )}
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
        <div class="page">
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
