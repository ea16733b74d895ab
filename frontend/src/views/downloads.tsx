import type {ComponentChildren} from 'preact';
import {invoke} from '../core/api';
import type {Job} from '../core/records';
import {downloads, entries, jobOf, refresh, releases} from '../core/state';
import {count, size} from '../core/words';
import {Cover} from '../cover/cover';
import {gameOf} from '../library/games';
import {isFinished, isGoing, isStopped, isWaiting, updateFor} from '../library/jobs';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {JobButtons, JobProgress} from '../parts/job';
import {tell} from '../parts/toast';
import './downloads.css';

async function lookForUpdates() {
    const {checked, available, errors} = await invoke('check_all_updates');
    const followed = await invoke('check_followed_releases');
    await refresh(true);
    const found = available ? count(available, 'update') : 'No updates';
    tell([`${found} found for ${count(checked, 'game')}.`, ...errors, ...followed.errors].join('\n'));
}

const controlAll = (action: 'pause_all' | 'resume_all') => () => invoke('control_downloads', {action});

async function installUpdates() {
    const {queued, skipped, held} = await invoke('queue_updates');
    const left = [skipped && `${skipped} busy`, held && `${held} held`].filter(Boolean).join(', ');
    tell(`${count(queued, 'update')} in the queue${left && `; ${left}`}.`);
}

function JobRow({job}: {job: Job}) {
    const {title, category} = gameOf(job.gameId);
    return (
        <li>
            <a href={`#/game/${job.gameId}`} tabIndex={-1}>
                <Cover id={job.gameId} title={title} category={category} />
            </a>
            <div>
                <a href={`#/game/${job.gameId}`}>{job.title}</a> <small>{job.release.tag}</small>
                <JobProgress job={job} />
            </div>
            {isWaiting(job) && (
                <Button kind="quiet" icon="up" aria-label="Download next" title="Download next"
                    act={() => invoke('prioritize_download', {id: job.id})} />
            )}
            <div class="buttons"><JobButtons job={job} /></div>
        </li>
    );
}

function Jobs({title, jobs, children}: {title: string; jobs: Job[]; children?: ComponentChildren}) {
    return jobs.length > 0 && (
        <section>
            <h2>{title}{children}</h2>
            <ul class="jobs">{jobs.map(job => <JobRow key={job.id} job={job} />)}</ul>
        </section>
    );
}

export function Downloads() {
    const jobs = downloads.value;
    const speed = jobs.reduce((sum, job) => sum + job.speed, 0);
    const isOnItsWay = (gameId: string) => (jobOf.value.get(gameId)?.status ?? 'failed') !== 'failed';
    const updates = entries.value.filter(
        entry => !isOnItsWay(entry.gameId) && updateFor(entry, releases.value[entry.gameId])).length;
    return (
        <div class="page">
            <header class="page-head">
                <h1>Downloads</h1>
                <small>{speed > 0 && `${size(speed)}/s`}</small>
                {jobs.some(isGoing) && (
                    <Button icon="pause" act={controlAll('pause_all')}>Pause all</Button>
                )}
                {jobs.some(job => job.status === 'paused') && (
                    <Button icon="downloads" act={controlAll('resume_all')}>Resume all</Button>
                )}
                {updates > 0 ? (
                    <Button kind="primary" icon="downloads" act={installUpdates}>
                        Install {count(updates, 'update')}
                    </Button>
                ) : (
                    <Button icon="refresh" act={lookForUpdates}>Look for updates</Button>
                )}
            </header>
            <Jobs title="Now" jobs={jobs.filter(job => isGoing(job) && !isWaiting(job))} />
            <Jobs title="Next" jobs={jobs.filter(isWaiting)} />
            <Jobs title="Stopped" jobs={jobs.filter(isStopped)} />
            <Jobs title="Finished" jobs={jobs.filter(isFinished)}>
                <Button kind="quiet" act={() => invoke('clear_downloads')}>Clear</Button>
            </Jobs>
            {!jobs.length && (
                <Empty title="Nothing to download">
                    <p>What you install appears here, with its progress.</p>
                </Empty>
            )}
        </div>
    );
}
