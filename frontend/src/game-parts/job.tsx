import {invoke} from '../core/api';
import {isFinished, isGoing, isStopped, isWaiting} from '../core/job-status';
import type {DownloadsAction, Job} from '../core/records';
import {entryOf, isOffline, releases, settings} from '../core/state';
import {clock, count, duration, joined, size, timeOfDay} from '../core/words';
import {isSilent} from '../library/downloads';
import {gameOf} from '../library/games';
import {isHeld, isOvertaken, secondsLeft, serverWait, share, statusWords} from '../library/jobs';
import {installInstead, isLeftByPlay, tryAgain, waitsForPlay} from '../library/play';
import {Button} from '../parts/button';
import {Progress} from '../parts/controls';
import './job.css';

/// How far a download is: "120 MB of 412 MB · 14 MB/s · 21 s left".
function progressText(job: Job): string {
    const left = secondsLeft(job);
    const pace = isSilent(job) ? ['waiting for the server…']
        : [job.speed > 0 && `${size(job.speed)}/s`, left !== undefined && `${duration(left)} left`];
    return joined(
        ' · ', job.downloaded < job.total ? `${size(job.downloaded)} of ${size(job.total)}` : size(job.total),
        ...pace, !!job.reused && `${size(job.reused)} reused`);
}

/// It would replace a version with which the player stays, so that nothing can resume it.
const isHeldBack = (job: Job) => isStopped(job) && isHeld(job, entryOf.value.get(job.gameId));

export function JobButtons({job}: {job: Job}) {
    const control = (action: DownloadsAction) => () => invoke('control_download', {id: job.id, action});
    const newest = releases.value[job.gameId], entry = entryOf.value.get(job.gameId);
    return (
        <>
            {isOvertaken(job, newest, entry) ? (
                <Button icon="downloads" act={() => installInstead(job)}>
                    {entry ? 'Update to' : 'Install'} {newest.tag}
                </Button>
            ) : isStopped(job) && !isHeldBack(job) && (
                <Button icon="downloads" act={job.status === 'failed' ? () => tryAgain(job) : control('resume')}>
                    {job.status === 'failed' ? 'Try again' : 'Resume'}
                </Button>
            )}
            {isGoing(job) && <Button icon="pause" act={control('pause')}>Pause</Button>}
            {!isFinished(job) && (
                <Button kind="quiet" icon="close" aria-label="Cancel" title="Cancel" act={control('cancel')} />
            )}
        </>
    );
}

/// Why it does not go on: in the core's words, unless it has none or they are no longer true.
function reasonOf(job: Job): string {
    if (isFinished(job)) return '';
    if (isLeftByPlay(job)) return 'Paused while you played.';
    if (job.wait === 'hours' && settings.value)
        return `Waits for your download hours, from ${timeOfDay(settings.value.downloadStart)}. Keep Tolvu open.`;
    const wait = !isOffline.value && serverWait(job);
    if (wait) return `The server asked to wait until ${clock(wait + 59_999)}.`;              // the next whole minute
    if (job.error) return job.error;
    if (isHeldBack(job)) return 'The installed version is held.';
    if (job.status === 'queued' && isOffline.value) return 'Waits until offline mode is off.';
    return waitsForPlay(job) ? 'Waits while you play.' : '';
}

/// Where a download stands, or the reason why it does not go on. That takes the same room, so that nothing moves.
export function JobProgress({job}: {job: Job}) {
    const reason = reasonOf(job), word = statusWords[job.status], isSaid = isWaiting(job) || reason.startsWith(word);
    return (
        <div class={`job-progress ${job.status}`}>
            {!isFinished(job) && <Progress share={share(job)} label={`${gameOf(job.gameId).title}: ${word}`} />}
            <small>
                {!(reason && isSaid) && <strong>{word} </strong>}
                {reason ? <span class={job.status === 'failed' ? 'reason' : ''}>{reason}</span> : progressText(job)}
                {job.retry.attempts > 0 && isGoing(job) && ` · ${count(job.retry.attempts, 'retry', 'retries')}`}
            </small>
        </div>
    );
}
