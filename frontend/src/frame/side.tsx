import type {ComponentType} from 'preact';
import {useEffect, useRef} from 'preact/hooks';
import {areas, curators, sheetsOfCommunity, type Area} from '../community/areas';
import {searched} from '../community/known';
import {unreadIn} from '../community/unread';
import {invoke} from '../core/api';
import {path, place} from '../core/route';
import {collections, downloads, running} from '../core/state';
import {duration} from '../core/words';
import {underWay} from '../library/builds';
import {queries} from '../library/catalogue';
import {going, isDownload, shareDone} from '../library/game-work';
import {gameOf} from '../library/games';
import {isGoing, share} from '../library/jobs';
import {gamingBrowser} from '../library/play';
import {arriving, idOf, previewOf} from '../library/previews';
import {sending} from '../library/uploads';
import {Button} from '../parts/button';
import {Icon, type IconName} from '../parts/icon';
import {newCollection} from '../views/collection-form';
import {restartToUpdate} from './quit';
import './side.css';
import {update} from './updates';

/// How far all downloads that go on are together; else how many need the player.
function DownloadMark() {
    const jobs = downloads.value.filter(isGoing), failed = downloads.value.filter(job => job.status === 'failed');
    const all = [...jobs.map(job => ({done: (share(job) ?? 1) * job.total, total: job.total})),
        ...going.value.filter(isDownload)];
    if (!all.length) return failed.length > 0 && <small class="reason">{failed.length} failed</small>;
    return <small>{Math.round((shareDone(all) ?? 0) * 100)} %</small>;
}

/// How far all of it is together; not all can tell.
function shareMark(all: {done: number; total: number}[]) {
    const done = shareDone(all);
    return all.length > 0 && <small>{done === undefined ? '…' : `${Math.round(done * 100)} %`}</small>;
}

/// Backups, moves and their like.
const StorageMark = () => shareMark(going.value.filter(work => !isDownload(work)));

/// A creator's own files, and the previews that arrive.
function MarketplaceMark() {
    const media = sending.value, build = underWay.value;
    return shareMark([...arriving.value, ...build ? [build] : [],
        ...media ? [{done: media.transferredBytes, total: media.file.sizeBytes}] : []]);
}

/// How much is new there.
const newIn = (...areas: Area[]) => () => unreadIn(...areas) > 0 && <small>{unreadIn(...areas)}</small>;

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
    ['/marketplace', 'Marketplace', 'marketplace', MarketplaceMark],
    ['/community', 'Community', 'community', newIn(...sheetsOfCommunity)],
];
const thisComputer: Row[] = [
    ['/downloads', 'Downloads', 'downloads', DownloadMark],
    ['/storage', 'Storage', 'storage', StorageMark],
    ['/settings', 'Settings', 'settings'],
];

/// What runs is no game of the library everywhere: its page and title, and whether it is stopped there alone.
function placeOf(gameId: string): [page: string, title: string, isStoppedThere?: boolean] {
    const preview = idOf(gameId);
    if (preview) return [`/preview/${preview}`, previewOf(preview)?.title ?? 'A private preview', true];
    return gameId === gamingBrowser ? ['/web-games', 'Gaming browser'] : [`/game/${gameId}`, gameOf(gameId).title];
}

function Running() {
    return running.value.length > 0 && (
        <section class="now-playing" aria-label="Running games">
            {running.value.map(({gameId, seconds}) => {
                const [page, title, isStoppedThere] = placeOf(gameId);
                return (
                    <div key={gameId}>
                        <a href={`#${page}`}>
                            {title}
                            <small>{duration(seconds)}</small>
                        </a>
                        {!isStoppedThere && (
                            <Button kind="quiet" icon="stop" aria-label={`Stop ${title}`} title="Stop"
                                act={() => invoke('stop_game', {gameId})} />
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
                <a key={to} href={`#${to}`} aria-current={mark(to)}
                    onClick={() => forgetSearch(to)}>
                    <Icon name={icon} />
                    <span>{text}</span>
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
                        <span>{name}</span>
                    </a>
                ))}
            </div>
            <NextVersion />
            <Running />
            <Rows rows={thisComputer} />
        </nav>
    );
}
