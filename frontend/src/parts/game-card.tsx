import {play} from '../library/play';
import {entryOf, jobOf, releases, runningOf} from '../core/state';
import {ago, duration, joined} from '../core/words';
import {Cover} from '../cover/cover';
import type {Game} from '../library/games';
import {share, statusWords, updateFor} from '../library/jobs';
import {Button} from './button';
import {Progress} from './controls';
import './game-card.css';

/// What sort of game it is.
export const sortOf = ({project}: Game) => joined(' · ', project?.kind || project?.category, project?.original);

/// Where a game stands: what it does now, else how it was played. Only what is news has a colour.
function standing({id, entry, activity}: Game): [text: string, tone?: 'good' | 'news' | 'reason'] {
    const running = runningOf.value.get(id), job = jobOf.value.get(id);
    if (running) return [`Playing for ${duration(running.seconds)}`, 'good'];
    if (job) return [statusWords[job.status], job.status === 'failed' ? 'reason' : 'news'];
    if (entry && updateFor(entry, releases.value[id])) return ['Update available', 'news'];
    if (activity?.totalSeconds) return [`${duration(activity.totalSeconds)} played`];
    return entry ? ['Installed', 'good'] : [''];
}

/// A cover to open, with a short cut to play what is installed.
export function GameCard({game}: {game: Game}) {
    const {id, title, category} = game;
    const job = jobOf.value.get(id), [text, tone] = standing(game);
    return (
        <div class="card">
            <a href={`#/game/${id}`}>
                <Cover id={id} title={title} category={category} />
                {job && <Progress share={share(job)} label={`${title}: ${statusWords[job.status]}`} />}
                <span class="card-title">{title}</span>
                <small class={tone}>{text || sortOf(game)}</small>
            </a>
            {entryOf.value.has(id) && !runningOf.value.has(id) && (
                <Button key={id} kind="primary" icon="play" class="card-play" aria-label={`Play ${title}`} title="Play"
                    tabIndex={-1} act={() => play(id)} />
            )}
        </div>
    );
}

/// The same as one row of a list.
export function GameRow({game}: {game: Game}) {
    const {id, title, category, project, activity} = game, [text, tone] = standing(game);
    return (
        <a class="row" href={`#/game/${id}`}>
            <Cover id={id} title={title} category={category} />
            <span class="row-title">{title}</span>
            <small>{sortOf(game)}</small>
            {text ? (
                <>
                    <small class={tone}>{text}</small>
                    <small>{activity?.lastPlayed ? ago(activity.lastPlayed) : ''}</small>
                </>
            ) : <small class="about">{project?.text}</small>}
        </a>
    );
}
