// What a download waits for, if it does.
import type {Job} from './records';

export const isFinished = (job: Job) => job.status === 'complete' || job.status === 'cancelled';
/// It waits for the player.
export const isStopped = (job: Job) => job.status === 'paused' || job.status === 'failed';
export const isGoing = (job: Job) => !isFinished(job) && !isStopped(job);
export const isWaiting = (job: Job) => job.status === 'queued' || job.status === 'scheduled';
