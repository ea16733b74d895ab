import {useEffect} from 'preact/hooks';
import {place2} from '../../core/route';
import {isOffline, jobOf, pictureOf, releases, runningOf} from '../../core/state';
import {ago, duration, joined, size} from '../../core/words';
import {Backdrop} from '../../cover/backdrop';
import {Cover} from '../../cover/cover';
import {OwnPicture} from '../../cover/own-picture';
import {sortOf} from '../../game-parts/game-card';
import {JobButtons, JobProgress} from '../../game-parts/job';
import {isInUse, lastWork, stop} from '../../library/game-work';
import {gameOf, isThere, lastPlay, wayToPlay, type Game} from '../../library/games';
import {canInstall, installable, newerRelease, updateFor} from '../../library/jobs';
import {loadMods} from '../../library/mods';
import {
    importProgram, install, newestRelease, play, playInBrowser, stopGame, wantsDisc, wasStopped,
} from '../../library/play';
import {unsettledOf} from '../../library/saves';
import {startAdvice} from '../../parts/advice';
import {Button} from '../../parts/button';
import {Empty} from '../../parts/controls';
import {Sheets, type Sheet} from '../../parts/sheets';
import {FreeEpisode, PreparationStanding, SetupLog} from './data';
import {GameFiles} from './files';
import {GameLaunch} from './launch';
import {GameMenu, openProject} from './menu';
import {GameMods, hasMods} from './mods';
import {GameNotes} from './notes';
import {GameOverview} from './overview';
import {GameRecordings, hasRecordings, useRecordings} from '../../captures/recordings';
import {GameProgress, hasProgress} from './progress';
import '../../game-parts/game-head.css';

/// What the player most likely wants to do with a game now. The button that stops a game is never the one that started
/// it, so that Enter pressed twice does not end what it began.
function MainButtons({game}: {game: Game}) {
    const {id, entry, project, web} = game, release = releases.value[id], job = jobOf.value.get(id);
    if (runningOf.value.has(id))
        return <Button key="stop" icon="stop" act={() => stopGame(id)}>Stop</Button>;
    if (web) return <Button kind="primary" icon="play" act={() => playInBrowser(id)}>Play</Button>;
    const preparation = lastWork(id, 'preparation');
    if (preparation?.state === 'running')
        return <Button key="cancel" icon="close" act={() => stop(preparation)}>Cancel</Button>;
    if (entry || job) {
        const update = entry && !job && updateFor(entry, release);
        return (
            <>
                {entry && (wantsDisc(game) ? (
                    <Button key="disc" kind="primary" icon="folder" act={() => play(id, 'prepare_original_data')}>
                        Choose your disc image…
                    </Button>
                ) : (
                    <Button key="play" kind="primary" icon="play" act={() => play(id)}>
                        {entry.testingSelected ? 'Play Testing' : 'Play'}
                    </Button>
                ))}
                {entry?.managed && <FreeEpisode key="episode" entry={entry} />}
                {entry?.canChooseCartridge && (
                    <Button icon="folder" act={() => play(id, 'choose_game_cartridge')}>Choose your ROM…</Button>
                )}
                {job && <JobButtons job={job} />}
                {update && (
                    <Button icon="downloads" title={entry.dataPrepared ? 'Needs your disc image again' : undefined}
                        disabled={isOffline.value} act={() => install(id)}>Update to {release.tag}</Button>
                )}
            </>
        );
    }
    if (project && canInstall(project, release))
        return (
            <Button kind="primary" icon="downloads" disabled={isOffline.value} act={() => install(id)}>Install</Button>
        );
    return (
        <>
            {project?.source && (
                <Button kind="primary" icon="external" act={openProject(game)}>Open its website</Button>
            )}
            <Button icon="folder" act={() => importProgram(id)}>Add your own copy…</Button>
        </>
    );
}

/// One sentence on what the main button does, or why there is no other.
function hint({id, entry, project, web}: Game): string {
    if (web) return 'Plays in a window of its own, and keeps what it saves to itself.';
    const release = releases.value[id], [file] = installable(release);
    const newer = newerRelease(release);
    if (entry) return entry.versionLabel ? `${entry.versionLabel} is installed.${newer}` : 'Your own copy.';
    if (file) return `${release.tag}, ${size(file.size + (file.dependency?.bytes ?? 0))} to download.${newer}`;
    if (!project || project.mode === 'manual') return project?.notes ?? '';
    if (!project.reviewed)
        return 'Its files are still to be checked. Until then, add your own copy.';
    return release ? 'Its newest release holds nothing that can be installed from here.' : project.notes ?? '';
}

/// What a game does now; else how it was played, or what can be done with it.
function Standing({game}: {game: Game}) {
    const {id, activity, entry} = game, job = jobOf.value.get(id), running = runningOf.value.get(id);
    const unsettled = !running && unsettledOf(id);
    const toSettle = unsettled && <a href={`#/game/${id}/progress`} class="news">{unsettled.text}</a>;
    if (job) return <>{toSettle}<JobProgress job={job} /></>;
    if (running) return <small class="good">Playing for {duration(running.seconds)}.</small>;
    const preparation = lastWork(id, 'preparation'), hasEnded = preparation?.state === 'complete';
    if (wantsDisc(game) && (hasEnded || !preparation)) return <small>This version needs your disc image first.</small>;
    if (preparation && !(hasEnded && activity?.launches))
        return <PreparationStanding work={preparation} />;
    const advice = !wasStopped(game) && startAdvice(activity?.sessions ?? [], !!entry?.managed);
    if (advice) return <>{toSettle}<p role="alert" class="reason">{advice}</p></>;
    if (toSettle) return toSettle;
    const hasPlayed = wayToPlay(game) && activity?.lastPlayed;
    return (
        <small>
            {hasPlayed ? `${duration(activity.totalSeconds)} played. Last time: ${ago(lastPlay(activity))}.`
                : hint(game)}
        </small>
    );
}

function Head({game}: {game: Game}) {
    const {id, title, category, project, web} = game;
    return (
        <header class="game-head">
            <Backdrop id={id} title={title} category={category} />
            <Cover id={id} title={title} category={category} />
            <div>
                <small>
                    {web ? sortOf(game)
                        : joined(' · ', project?.kind, project?.original, project?.genre) || 'Your own game'}
                </small>
                <h1 class={title.length > 40 ? 'long' : ''}>
                    <OwnPicture address={pictureOf(id, 'logo')} alt={title}>{title}</OwnPicture>
                </h1>
                {project?.text && <p>{project.text}</p>}
                <div class="buttons">
                    <MainButtons game={game} />
                    {project?.browser && !runningOf.value.has(id) && (
                        <Button icon="web" act={() => playInBrowser(id)} disabled={isInUse(id)}>
                            Play in the browser
                        </Button>
                    )}
                    <div><GameMenu game={game} /></div>
                </div>
                <div class="game-standing"><Standing game={game} /></div>
            </div>
        </header>
    );
}

/// What a game's page holds, one file each. A sheet without anything for this game does not show.
const sheets: Sheet<{game: Game}>[] = [
    {name: '', text: 'Overview', View: GameOverview},
    {name: 'progress', text: 'Progress', View: GameProgress, shows: hasProgress},
    {name: 'mods', text: 'Mods', View: GameMods, shows: hasMods},
    {name: 'recordings', text: 'Recordings', View: GameRecordings, shows: hasRecordings},
    {name: 'notes', text: 'Notes and pictures', View: GameNotes},
    {name: 'launch', text: 'Launch options', View: GameLaunch, shows: ({game}) => !!game.entry},
    {name: 'files', text: 'Manage files', View: GameFiles, shows: ({game}) => !!game.entry},
];

/// Whoever stays on the page reads what "Install" and "Update" bring: the newest release, also when an earlier one was
/// known so far. Without an answer that one stays.
function useNewestRelease({id, entry, project}: Game) {
    const release = releases.value[id], isBusy = jobOf.value.has(id);
    const isOffered = !isBusy && (entry ? !!updateFor(entry, release) : !!project && canInstall(project, release));
    useEffect(() => {
        if (!isOffered) return;
        const timer = setTimeout(() => newestRelease(id).catch(() => {}), 500);
        return () => clearTimeout(timer);
    }, [id, isOffered]);
}

export function GamePage() {
    const game = gameOf(place2.value);
    useNewestRelease(game);
    useRecordings(game.id);
    useEffect(() => void loadMods(), []);
    if (!isThere(game))
        return <Empty title="This game is no longer here"><a class="button" href="#/">Open your library</a></Empty>;
    return (
        <div class="page">
            <Head game={game} />
            <SetupLog key={game.id} gameId={game.id} />
            <Sheets under={`/game/${game.id}`} label={game.title} sheets={sheets} props={{game}} />
        </div>
    );
}
