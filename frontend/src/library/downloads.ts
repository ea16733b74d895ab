// The core's queue of downloads, as work that goes on while the player does something else.
import {effect, signal} from '@preact/signals';
import {isGoing} from '../core/job-status';
import {longWork} from '../core/long-work';
import type {Job} from '../core/records';
import {downloads, isLoaded} from '../core/state';
import {joined} from '../core/words';
import {share} from './jobs';

const isAsked = ({origin}: Job) => origin === 'manual';

/// After a sign-out they go on, but no page hears how far they are.
const known = signal<Job[]>([]);
effect(() => {
    if (isLoaded.value) known.value = downloads.value;
});

longWork({
    endsWith: 'launcher',
    /// The core leaves it to the player when his own ones go on, however they stand.
    loss: () => {
        const jobs = known.value.filter(isGoing), mine = jobs.filter(isAsked).length;
        if (!isLoaded.value)
            return mine > 0 && 'What is still being downloaded stops now. After the next start it waits for “Resume”.';
        return joined('\n',
            mine === 1 && 'A download is not finished. After the next start it waits until you press “Resume”.',
            mine > 1 && `${mine} downloads are not finished. After the next start they wait until you press “Resume”.`,
            jobs.length > mine && 'An update is not finished. It goes on after the next start.');
    },
    steps: {
        downloads: () => downloads.value.filter(isGoing)
            .map(job => ({done: (share(job) ?? 1) * job.total, total: job.total})),
    },
});

const patience = 3000;
const placeOf = ({id, downloaded}: Job) => `${id} at ${downloaded}`;

/// Where the download stands of which nothing has come for a while: the core tells its last speed until something does.
const silent = signal('');
effect(() => {
    const fetched = downloads.value.find(({status}) => status === 'downloading');           // one at a time
    const pause = fetched && setTimeout(() => (silent.value = placeOf(fetched)), patience);
    return () => clearTimeout(pause);
});

export const isSilent = (job: Job) => job.status === 'downloading' && silent.value === placeOf(job);

/// Of all downloads together, in bytes a second.
export const speed = () => downloads.value.reduce((sum, job) => sum + (isSilent(job) ? 0 : job.speed), 0);

export const countFailed = () => downloads.value.filter(({status}) => status === 'failed').length;
