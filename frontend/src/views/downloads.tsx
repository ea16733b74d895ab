import {useRef} from 'preact/hooks';
import {invoke} from '../core/api';
import {isFinished, isGoing, isStopped, isWaiting} from '../core/job-status';
import type {Entry, Job} from '../core/records';
import {downloads, entries, entryOf, isOffline, refresh, releases, runningOf} from '../core/state';
import {count, joined, size} from '../core/words';
import {Cover} from '../cover/cover';
import {WorkList} from '../game-parts/game-work';
import {JobButtons, JobProgress} from '../game-parts/job';
import {speed} from '../library/downloads';
import {going, isDownload, isInUse} from '../library/game-work';
import {gameOf} from '../library/games';
import {updateFor} from '../library/jobs';
import {install, newestRelease, play} from '../library/play';
import {unchecked} from '../library/unchecked';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {tell} from '../parts/toast';
import './downloads.css';

export async function lookForUpdates() {
    const {checked, available, errors} = await invoke('check_all_updates');
    const followed = await invoke('check_followed_releases');
    await refresh(true);
    const found = `${available ? count(available, 'update') : 'No updates'} found for ${count(checked, 'game')}.`;
    tell(joined('\n', checked ? found : !errors.length && 'No game is installed from here yet.',
        ...unchecked([...errors, ...followed.errors])));
}

const controlAll = (action: 'pause_all' | 'resume_all') => () => invoke('control_downloads', {action});

async function installAll(updates: Entry[]) {
    await Promise.all(updates.map(({gameId}) => newestRelease(gameId)));
    const {queued, skipped, held} = await invoke('queue_updates');
    const left = joined(', ', skipped > 0 && `${skipped} busy`, held > 0 && `${held} held`);
    if (left) tell(`${count(queued, 'update')} in the queue; ${left}.`);
}

function InstallUpdates({updates}: {updates: Entry[]}) {
    const [{gameId}, ...others] = updates;
    return (
        <Button kind="primary" icon="downloads" disabled={isOffline.value}
            act={() => (others.length ? installAll(updates) : install(gameId))}>
            {others.length ? `Install ${count(updates.length, 'update')}` : `Update ${gameOf(gameId).title}`}
        </Button>
    );
}

function JobRow({job}: {job: Job}) {
    const {title, category} = gameOf(job.gameId);
    return (
        <li>
            <a href={`#/game/${job.gameId}`} tabIndex={-1} aria-hidden="true">
                <Cover id={job.gameId} title={title} category={category} />
            </a>
            <div>
                <a href={`#/game/${job.gameId}`}>{title}</a> <small>{job.release.tag}</small>
                <JobProgress job={job} />
            </div>
            {isWaiting(job) && job !== downloads.value.find(isWaiting) && (
                <Button kind="quiet" icon="up" aria-label="Download next" title="Download next"
                    act={() => invoke('prioritize_download', {id: job.id})} />
            )}
            <div class="buttons" role="group" aria-label={title}>
                <JobButtons job={job} />
                {job.status === 'complete' && entryOf.value.has(job.gameId) && !runningOf.value.has(job.gameId) && (
                    <Button icon="play" act={() => play(job.gameId)}>Play</Button>
                )}
            </div>
        </li>
    );
}

const Jobs = ({jobs}: {jobs: Job[]}) => <ul class="jobs">{jobs.map(job => <JobRow key={job.id} job={job} />)}</ul>;

/// From the page's top: what goes on, what waits for its turn, what waits for the player, what is over.
const placeOf = (job: Job) => (isFinished(job) ? 3 : isStopped(job) ? 2 : isWaiting(job) ? 1 : 0);

/// All downloads in order, and apart from them those that were over before the page was opened. Until it is left each
/// row stays where it is, so that the next press meets the download that it is meant for.
function useRows() {
    const places = useRef(new Map<string, number>()).current, jobs = downloads.value;
    for (const job of jobs) if (!places.has(job.id)) places.set(job.id, placeOf(job));
    const rows = jobs.toSorted((a, b) => places.get(a.id)! - places.get(b.id)!);
    const isOver = ({id}: Job) => places.get(id) === 3;
    return {rows: rows.filter(job => !isOver(job)), over: rows.filter(isOver)};
}

export function Downloads() {
    const jobs = downloads.value, {rows, over} = useRows();
    const others = going.value.filter(isDownload);
    const updates = entries.value.filter(
        entry => !isInUse(entry.gameId) && updateFor(entry, releases.value[entry.gameId]));
    return (
        <div class="page">
            <header class="page-head">
                <h1>Downloads</h1>
                <small>{speed() > 0 && `${size(speed())}/s`}</small>
                {jobs.filter(isGoing).length > 1 && (
                    <Button icon="pause" act={controlAll('pause_all')}>Pause all</Button>
                )}
                {jobs.filter(job => job.status === 'paused').length > 1 && (
                    <Button icon="downloads" act={controlAll('resume_all')}>Resume all</Button>
                )}
                <Button icon="refresh" disabled={isOffline.value} act={lookForUpdates}>Check for updates</Button>
                {updates.length > 0 && <InstallUpdates updates={updates} />}
            </header>
            <WorkList works={others} />
            <Jobs jobs={rows} />
            {over.length > 0 && (
                <section>
                    <h2>
                        Finished
                        <Button kind="quiet" act={() => invoke('clear_downloads')}>Clear</Button>
                    </h2>
                    <Jobs jobs={over} />
                </section>
            )}
            {!jobs.length && !others.length && (
                <Empty title="Nothing to download">
                    <p>What you install appears here, with its progress.</p>
                </Empty>
            )}
        </div>
    );
}
