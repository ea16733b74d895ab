import {invoke} from '../core/api';
import {path, place} from '../core/route';
import {collections, downloads, running} from '../core/state';
import {duration} from '../core/words';
import {gameOf} from '../library/games';
import {isGoing, share} from '../library/jobs';
import {Button} from '../parts/button';
import {Icon, type IconName} from '../parts/icon';
import {newCollection} from '../views/collection-form';
import './side.css';

type Row = [to: string, text: string, icon: IconName];

/// What the player has and wants, and below it what there is.
const library: Row[] = [
    ['/', 'Library', 'library'],
    ['/wishlist', 'Wishlist', 'wishlist'],
];
const community: Row[] = [
    ['/catalogue', 'Catalogue', 'catalogue'],
];
const thisComputer: Row[] = [
    ['/downloads', 'Downloads', 'downloads'],
    ['/storage', 'Storage', 'storage'],
    ['/settings', 'Settings', 'settings'],
];

function Item({to, text, icon, aside}: {to: string; text: string; icon: IconName; aside?: string}) {
    return (
        <a href={`#${to}`} aria-current={`/${place.value}` === to ? 'page' : undefined}>
            <Icon name={icon} />
            <span>{text}</span>
            {aside && <small>{aside}</small>}
        </a>
    );
}

/// How far all downloads that go on are together.
function downloadShare(): string | undefined {
    const jobs = downloads.value.filter(isGoing);
    if (!jobs.length) return undefined;
    return `${Math.round((jobs.reduce((sum, job) => sum + (share(job) ?? 1), 0) / jobs.length) * 100)} %`;
}

function Running() {
    return running.value.length > 0 && (
        <section class="now-playing" aria-label="Running games">
            {running.value.map(({gameId, seconds}) => (
                <div key={gameId}>
                    <a href={`#/game/${gameId}`}>
                        {gameOf(gameId).title}
                        <small>{duration(seconds)}</small>
                    </a>
                    <Button kind="quiet" icon="stop" aria-label={`Stop ${gameOf(gameId).title}`} title="Stop"
                        act={() => invoke('stop_game', {gameId})} />
                </div>
            ))}
        </section>
    );
}

function Rows({rows}: {rows: Row[]}) {
    return (
        <div class="side-pages">
            {rows.map(([to, text, icon]) => (
                <Item key={to} to={to} text={text} icon={icon}
                    aside={to === '/downloads' ? downloadShare() : undefined} />
            ))}
        </div>
    );
}

export function Side() {
    return (
        <nav class="side" aria-label="Main">
            <Rows rows={library} />
            <Rows rows={community} />
            <div class="side-collections">
                <h2>
                    <a href="#/collections">Collections</a>
                    <Button kind="quiet" icon="plus" aria-label="New collection" title="New collection"
                        onClick={() => newCollection()} />
                </h2>
                {collections.value.map(({id, name, color}) => (
                    <a key={id} href={`#/collection/${id}`} class={color}
                        aria-current={path.value === `/collection/${id}` ? 'page' : undefined}>
                        <i />
                        <span>{name}</span>
                    </a>
                ))}
            </div>
            <Running />
            <Rows rows={thisComputer} />
        </nav>
    );
}
