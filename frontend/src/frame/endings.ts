// Tells of downloads that ended while the player looked at something else.
import {effect} from '@preact/signals';
import type {Job, JobStatus} from '../core/records';
import {go, page} from '../core/route';
import {downloads, isLoaded} from '../core/state';
import {play} from '../library/play';
import {tell} from '../parts/toast';

function tellOf({gameId, title, status, error, origin}: Job) {
    if (page.peek() === '/downloads' || page.peek() === `/game/${gameId}`) return;
    if (status === 'failed') tell(`${title}: ${error}`, {word: 'Show', act: () => go('/downloads')});
    if (status === 'complete' && origin === 'manual')
        tell(`${title} is installed.`, {word: 'Play', act: () => play(gameId)});
}

export function watchEndings() {
    let before: Map<string, JobStatus> | null = null;
    effect(() => {
        const jobs = isLoaded.value ? downloads.value : null;
        for (const job of jobs ?? []) if (before && before.get(job.id) !== job.status) tellOf(job);
        before = jobs && new Map(jobs.map(({id, status}) => [id, status]));
    });
}
