// The core's queue of downloads, as work that goes on while the player does something else.
import {longWork} from '../core/long-work';
import type {Job} from '../core/records';
import {downloads} from '../core/state';
import {joined} from '../core/words';
import {isGoing, share} from './jobs';

const isAsked = ({origin}: Job) => origin === 'manual';

longWork({
    endsWith: 'launcher',
    /// The core leaves it to the player when his own ones go on, however they stand.
    loss: () => {
        const jobs = downloads.value.filter(isGoing), mine = jobs.filter(isAsked).length;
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

export const failed = () => downloads.value.filter(({status}) => status === 'failed').length;
