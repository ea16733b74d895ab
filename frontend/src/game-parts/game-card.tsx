import {isOffline, jobOf, releases, runningOf, settings} from '../core/state';
import {ago, duration, joined} from '../core/words';
import {Cover} from '../cover/cover';
import {lastPlay, wayToPlay, type Game} from '../library/games';
import {canInstall, share, statusWords, updateFor} from '../library/jobs';
import {install, play, playInBrowser} from '../library/play';
import {unsettledOf} from '../library/saves';
import {Button} from '../parts/button';
import {Progress} from '../parts/controls';
import {pointAt} from '../parts/pointed';
import {tell} from '../parts/toast';
import './game-card.css';

/// What sort of game it is.
export const sortOf = ({project, web}: Game) => joined(' · ', web?.category || project?.kind || project?.category,
    web ? new URL(web.url).host : project?.original);

interface Props {
    game: Game;
    /// It stands among the player's own games, where one that is not installed says so.
    isOwn?: boolean;
    /// What it opens in the browser leaves no trace.
    isPrivate?: boolean;
}

/// Where a game stands: what it does now, else how it was played. Only what is news has a colour.
function standing({game, isOwn}: Props): [text: string, tone?: 'good' | 'news' | 'reason'] {
    const {id, entry, activity} = game, way = wayToPlay(game);
    const running = runningOf.value.get(id), job = jobOf.value.get(id), toSettle = unsettledOf(id);
    if (running) return [`Playing for ${duration(running.seconds)}`, 'good'];
    if (job) return [statusWords[job.status], job.status === 'failed' ? 'reason' : 'news'];
    if (!way) return [isOwn ? 'Not installed' : ''];
    if (toSettle) return [toSettle.brief, 'news'];
    if (entry && updateFor(entry, releases.value[id])) return ['Update available', 'news'];
    if (activity?.totalSeconds) return [`${duration(activity.totalSeconds)} played`];
    if (isOwn) return ['Never played'];
    return way === 'program' ? ['Installed', 'good'] : [''];
}

const missing = ({game, isOwn}: Props) => (isOwn && !wayToPlay(game) ? 'missing' : '');

/// Plays what is installed, and installs what can be: whoever sees it need not open the game's page to know.
function ShortCut({game, isPrivate}: Props) {
    const {id, title, entry, project} = game, way = wayToPlay(game);
    if (runningOf.value.has(id) || jobOf.value.has(id) && !entry) return null;
    const shared = {kind: 'primary', tabIndex: -1} as const;
    if (way)
        return <Button key={id} {...shared} icon="play" class="short-cut" aria-label={`Play ${title}`} title="Play"
            act={() => (way === 'program' ? play(id) : playInBrowser(id, isPrivate))} />;
    const begin = async () => {
        if (!await install(id)) tell(`The newest release of ${title} holds nothing that can be installed from here.`);
    };
    return project && canInstall(project, releases.value[id]) && (
        <Button key={id} {...shared} icon="downloads" class="short-cut ready" aria-label={`Install ${title}`}
            title="Install" disabled={isOffline.value} act={begin} />
    );
}

/// A cover to open.
export function GameCard(props: Props) {
    const {game} = props, {id, title, category} = game;
    const job = jobOf.value.get(id), [text, tone] = standing(props);
    return (
        <div class={`card ${missing(props)}`} onContextMenu={pointAt(id)}>
            <a href={`#/game/${id}`}>
                <Cover id={id} title={title} category={category} />
                {job && <Progress share={share(job)} label={`${title}: ${statusWords[job.status]}`} />}
                <span class="card-title" dir="auto">{title}</span>
                <small class={tone} dir="auto">{text || sortOf(game)}</small>
            </a>
            <ShortCut {...props} />
        </div>
    );
}

/// The day that the list is ordered by. A start that failed was no play.
function dayOf({game: {entry, activity}, isOwn}: Props): string {
    if (isOwn && entry && settings.value?.sort === 'added') return `Added ${ago(entry.addedAt)}`;
    return activity?.totalSeconds ? ago(lastPlay(activity)) : '';
}

/// The same as one row of a list.
export function GameRow(props: Props) {
    const {game} = props, {id, title, category, project} = game, [text, tone] = standing(props);
    return (
        <div class={`row ${missing(props)}`} onContextMenu={pointAt(id)}>
            <a href={`#/game/${id}`}>
                <Cover id={id} title={title} category={category} />
                <span class="row-title" dir="auto">{title}</span>
                <small dir="auto">{sortOf(game)}</small>
                {text ? (
                    <>
                        <small class={tone} dir="auto">{text}</small>
                        <small dir="auto">{dayOf(props)}</small>
                    </>
                ) : <small class="about" dir="auto">{project?.text}</small>}
            </a>
            <ShortCut {...props} />
        </div>
    );
}
