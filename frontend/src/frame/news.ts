// Tells at once what has happened while the player looked at something else, as far as they want to be told.
import {effect} from '@preact/signals';
import {invoke} from '../core/api';
import type {GameWork, Job, Notice} from '../core/records';
import {go, isAt} from '../core/route';
import {alerts, downloads, isLoaded, notices, runningOf, webGaming} from '../core/state';
import {needsOf} from '../library/catalogue';
import {isAwaited, works} from '../library/game-work';
import {gameOf} from '../library/games';
import {isLeftByPlay, play} from '../library/play';
import {noWindow} from '../parts/advice';
import {tell} from '../parts/toast';

const pageOf = ({gameId}: {gameId: string}) => `/game/${gameId}`;

/// The player looks at a page that shows where the download stands.
const isSeen = (job: Job) => isAt('/downloads') || isAt(pageOf(job));

/// Play would refuse a launch profile that was made for the version before: that is told now, not at the next start.
async function tellOfProfile({gameId}: Job) {
    const {selected, profiles} = await invoke('game_launch_profiles', {gameId}), place = `/game/${gameId}/launch`;
    const left = profiles.find(({id, needsReview}) => id === selected && needsReview);
    if (left && !isAt(place))
        tell(`${gameOf(gameId).title} was updated, and Play uses the profile “${left.name}” of the version before. Look it `
            + 'over and save it, or choose Default.', {word: 'Launch options', act: () => go(place)});
    return !!left;
}

/// A download's notice comes with its end, which can offer more.
async function tellOfEnd(job: Job) {
    if (job.status === 'complete' && await tellOfProfile(job).catch(() => false)) return;
    const {gameId, status, error, origin} = job, {title, project, activity} = gameOf(gameId);
    if (!alerts.peek().downloads || isSeen(job)) return;
    if (status === 'failed') tell(`${title}: ${error}`, {word: 'Show', act: () => go('/downloads')});
    if (status !== 'complete' || origin !== 'manual') return;
    // Its page helps with that. Whoever has played the game has it, and an emulator starts without.
    const needs = project?.category === 'Games' && !activity?.launches && needsOf(project);
    if (needs) tell(`${title} is installed. ${needs}`, {word: 'Show', act: () => go(pageOf(job))});
    else tell(`${title} is installed.`,
        {word: 'Play', act: () => play(gameId), isTaken: () => runningOf.value.has(gameId)});
}

/// Those that wait since the player played are told together.
function tellOfLeft(job: Job, news: Job[]) {
    const left = news.filter(one => isLeftByPlay(one) && !isSeen(one));
    if (!alerts.peek().downloads || job !== left[0]) return;
    const resume = () => Promise.all(left.map(({id}) => invoke('control_download', {id, action: 'resume'})));
    const isStillLeft = ({id}: Job) => downloads.value.some(one => one.id === id && isLeftByPlay(one));
    tell(left.length > 1 ? `${left.length} downloads wait for you.`
        : `The download of ${gameOf(job.gameId).title} waits for you.`,
        {word: 'Resume', act: resume, isTaken: () => !left.some(isStillLeft)});
}

/// Where the player sees what a notice tells of.
export const placeOf = (notice: Notice) => pageOf(notice) + (notice.category === 'achievements' ? '/progress' : '');

/// A save can show many achievements at once: these are told together.
function tellOfNotice(notice: Notice, news: Notice[]) {
    const {category, gameId, title} = notice, place = placeOf(notice);
    if (category === 'downloads' || !alerts.peek()[category] || isAt(place)) return;
    const together = news.filter(other => other.category === category && other.gameId === gameId).length;
    const areMany = category === 'achievements' && together > 1;
    tell(areMany ? `${gameOf(gameId).title}: ${together} achievements unlocked` : title,
        {word: 'Show', act: () => go(place)});
}

/// Where a page tells how it ended; whoever is there need not be told.
const placeOfEnd: Partial<Record<GameWork['kind'], (work: GameWork) => string>> = {
    move: work => `${pageOf(work)}/files`,
    preparation: pageOf,
    libraries: work => `${pageOf(work)}/launch`,
};

function tellOfWork(work: GameWork) {
    const {state, kind, message} = work, {title} = gameOf(work.gameId), place = placeOfEnd[kind]?.(work);
    const isTold = state === 'running' || state === 'cancelled' || state === 'failed' && isAwaited(work);
    if (isTold || place && isAt(place)) return;
    tell(message.includes(title) ? message : `${title}: ${message}`,
        place === undefined ? undefined : {word: 'Show', act: () => go(place)});
}

/// Tells of each item that is new or in another state than before; `tellOf` is given all of these too.
function tellChanges<Item>(
    items: () => Item[] | null, nameOf: (item: Item) => string, stateOf: (item: Item) => unknown,
    tellOf: (item: Item, news: Item[]) => void,
) {
    let before: Map<string, unknown> | null = null;
    effect(() => {
        const now = isLoaded.value ? items() : null;
        const news = before && now ? now.filter(item => before!.get(nameOf(item)) !== stateOf(item)) : [];
        for (const item of news) tellOf(item, news);
        before = now && new Map(now.map(item => [nameOf(item), stateOf(item)]));
    });
}

export function watchNews() {
    tellChanges(() => downloads.value, job => job.id, job => job.status, tellOfEnd);
    tellChanges(() => downloads.value, job => job.id, isLeftByPlay, tellOfLeft);
    tellChanges(() => notices.value, notice => notice.id, () => true, tellOfNotice);
    tellChanges(() => [webGaming.value?.noWindowAt], String, () => true, () => tell(noWindow));
    tellChanges(() => works.value, work => `${work.kind} ${work.gameId} ${work.began}`, work => work.state, tellOfWork);
}
