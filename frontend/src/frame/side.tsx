import type {ComponentType} from 'preact';
import {useEffect, useRef} from 'preact/hooks';
import {areas, curators, sheetsOfCommunity, type Area} from '../community/areas';
import {searched} from '../community/known';
import {unreadIn} from '../community/unread';
import {shareDone, stepsIn, type SideRow} from '../core/long-work';
import {path, place} from '../core/route';
import {collections, running} from '../core/state';
import {update} from '../core/updates';
import {duration} from '../core/words';
import {queries} from '../library/catalogue';
import {countFailed} from '../library/downloads';
import {gameOf} from '../library/games';
import {gamingBrowser, gamingBrowserTitle, stopGame} from '../library/play';
import {idOf, previewOf} from '../marketplace/previews';
import {Button} from '../parts/button';
import {Icon, type IconName} from '../parts/icon';
import {restartToUpdate} from '../session/quit';
import {newCollection} from '../views/collection-form';
import './side.css';

/// How far all that goes on there is together; not all can tell.
function shareIn(row: SideRow) {
    const steps = stepsIn(row), done = shareDone(steps);
    return steps.length > 0 && <small>{done === undefined ? '…' : `${Math.round(done * 100)} %`}</small>;
}

/// While none goes on it tells how many need the player.
function DownloadMark() {
    const failed = countFailed();
    return shareIn('downloads') || failed > 0 && <small class="reason">{failed} failed</small>;
}

/// How much is new there.
const newIn = (...areas: Area[]) => () => {
    const count = unreadIn(...areas);
    return count > 0 && <small aria-label={`${count} new`}>{count}</small>;
};

/// Some bear a mark while something goes on there.
type Row = [to: string, text: string, icon: IconName, Mark?: ComponentType];

/// What the player has and wants, and below it what there is.
const library: Row[] = [
    ['/', 'Library', 'library'],
    ['/wishlist', 'Wishlist', 'wishlist'],
];
const community: Row[] = [
    ['/catalogue', 'Catalogue', 'catalogue'],
    ['/discover', 'Discover', 'discover', newIn(curators)],
    ['/web-games', 'Web games', 'web'],
    ['/marketplace', 'Marketplace', 'marketplace', () => shareIn('marketplace')],
    ['/community', 'Community', 'community', newIn(...sheetsOfCommunity)],
];
const thisComputer: Row[] = [
    ['/downloads', 'Downloads', 'downloads', DownloadMark],
    ['/storage', 'Storage', 'storage', () => shareIn('storage')],
    ['/settings', 'Settings', 'settings'],
];

/// What runs is no game of the library everywhere: its page and title, and whether it is stopped there alone.
function placeOf(gameId: string): [page: string, title: string, isStoppedThere?: boolean] {
    const preview = idOf(gameId);
    if (preview) return [`/preview/${preview}`, previewOf(preview)?.title ?? 'A private preview', true];
    return gameId === gamingBrowser ? ['/web-games', gamingBrowserTitle] : [`/game/${gameId}`, gameOf(gameId).title];
}

function Running() {
    return running.value.length > 0 && (
        <section class="now-playing" aria-label="Running games">
            {running.value.map(({gameId, seconds}) => {
                const [page, title, isStoppedThere] = placeOf(gameId);
                return (
                    <div key={gameId}>
                        <a href={`#${page}`}>
                            <span dir="auto">{title}</span>
                            <small>{duration(seconds)}</small>
                        </a>
                        {!isStoppedThere && (
                            <Button kind="quiet" icon="stop" aria-label={`Stop ${title}`} title="Stop"
                                act={() => stopGame(gameId, title)} />
                        )}
                    </div>
                );
            })}
        </section>
    );
}

/// Above what is there already: nothing moves away below a click, and no click meant for it restarts the launcher.
const NextVersion = () => update.value?.status === 'ready' && (
    <Button kind="quiet" icon="refresh" title={`Version ${update.value.version} is ready`} act={restartToUpdate}>
        Restart to update
    </Button>
);

/// A page opens whole, whatever was looked for there last.
function forgetSearch(to: string) {
    if (to === '/') queries.library.value = '';
    if (to === '/catalogue') queries.catalogue.value = queries.mods.value = '';
    if (to === '/discover' || to === '/community') searched.value = {};
}

/// Lists whose items have pages of their own, by the place of those.
const listAbove: Record<string, string | undefined> = {
    preview: '/marketplace', listing: '/marketplace',
    ...Object.fromEntries(areas.map(({page, list}) => [page, list])),
};

/// Which row leads to this page, or to the list that it was opened from.
function mark(to: string) {
    if (`/${place.value}` === to) return 'page';
    return `/${listAbove[place.value]?.split('/')[1]}` === to ? 'true' : undefined;
}

function Rows({rows}: {rows: Row[]}) {
    return (
        <div class="side-pages">
            {rows.map(([to, text, icon, Mark]) => (
                <a key={to} href={`#${to}`} aria-current={mark(to)} onClick={() => forgetSearch(to)}>
                    <Icon name={icon} />
                    <span dir="auto">{text}</span>
                    {Mark && <Mark />}
                </a>
            ))}
        </div>
    );
}

export function Side() {
    const list = useRef<HTMLElement>(null);
    useEffect(() => list.current!.querySelector('.side-collections [aria-current]')?.scrollIntoView({block: 'nearest'}),
        [path.value, collections.value]);
    return (
        <nav ref={list} class="side" aria-label="Main">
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
                        <span dir="auto">{name}</span>
                    </a>
                ))}
            </div>
            <NextVersion />
            <Running />
            <Rows rows={thisComputer} />
        </nav>
    );
}
