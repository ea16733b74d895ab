// The pictures and videos that creators published of a game, and the copies of them on this computer.
import {signal} from '@preact/signals';
import {invoke, listen} from '../core/api';
import {longWork} from '../core/long-work';
import type {MediaCache, MediaCopy, MediaFile, MediaItem, MediaPage} from '../core/records';
import {joined} from '../core/words';

/// An item of a gallery with its files at hand.
export interface Shown extends MediaItem {
    id: string;
    creator: string;
    file: MediaFile;
    poster?: MediaFile;
    tracks: {file: MediaFile; language: string; label: string}[];
}

/// What the pages show, in the order in which it was published.
export const itemsOf = (pages: MediaPage[]): Shown[] => pages.flatMap(page => page.galleries).flatMap(gallery => {
    const fileOf = new Map(gallery.assets.map(file => [file.id, file]));
    return gallery.document.items.map(item => ({
        ...item,
        id: `${gallery.id} ${item.assetId}`,
        creator: gallery.creator.title,
        file: fileOf.get(item.assetId)!,
        poster: fileOf.get(item.posterId ?? ''),
        tracks: (item.captions ?? []).map(({assetId, ...track}) => ({...track, file: fileOf.get(assetId)!})),
    }));
});

export const addressOf = (hash: string) => `raradu-media://localhost/${hash}`;

export const pageOf = (projectId: string, after?: string) => invoke('public_media_request', {projectId, after});

/// As many pages of a gallery as are known, as they are now. What follows the same place is taken as it was.
export async function latestPages(projectId: string, known: () => MediaPage[]) {
    const pages = [await pageOf(projectId)];
    while (pages.length < known().length) {
        const after = pages.at(-1)!.nextCursor;
        if (after === known()[pages.length - 1].nextCursor) return [...pages, ...known().slice(pages.length)];
        const next = after && await pageOf(projectId, after).catch(() => null);
        if (!next) break;
        pages.push(next);
    }
    return pages;
}

/// The picture that stands for an item.
export const pictureFor = ({file, poster}: Shown) => poster ?? file;
export const smallPictureFor = (item: Shown) => {
    const {metadata, sha256} = pictureFor(item);
    return metadata.thumbnail?.sha256 ?? sha256;
};

/// Why an item is covered until the player opens it.
export const coverFor = ({spoiler, audience, warnings}: MediaItem) =>
    joined(', ', spoiler && 'spoiler', audience === 'mature' && 'for adults', ...warnings);

/// What the core told last of each file's copy.
export const copies = signal<ReadonlyMap<string, MediaCopy>>(new Map());
export const learn = (copy: MediaCopy) => void (copies.value = new Map(copies.peek()).set(copy.hash, copy));

/// How many items are on their way to be kept.
const coming = signal(0);
const hearOf = longWork({
    endsWith: 'launcher',
    loss: () => coming.value > 0
        && 'Something that you keep offline is not here yet. That ends now, and goes on when you keep it again.',
});
listen('project-media-state', learn);
hearOf('project-media-progress', learn);

async function ask(action: 'save' | 'status' | 'cancel' | 'remove', hash: string) {
    const known = copies.peek().get(hash);
    const copy = await invoke('media_cache_request', {action, hash}) as MediaCopy;
    // What came meanwhile is newer than how it stood when it was asked for: why a film failed, say.
    if (action !== 'status' || copies.peek().get(hash) === known) learn(copy);
}

export async function mediaCache(action: 'summary' | 'clear') {
    const cache = await invoke('media_cache_request', {action}) as MediaCache;
    if (action === 'clear') copies.value = new Map();
    return cache;
}

/// Without an answer there is nothing to show of a copy.
export const lookAt = (item: Shown) => ask('status', item.file.sha256).catch(() => {});

/// Those of the items that the player keeps.
const keptOf = (items: Shown[], {kept}: MediaCache) => items.filter(item => kept.includes(item.file.sha256));
export const lookAtKept = async (items: Shown[]) =>
    void (await Promise.all(keptOf(items, await mediaCache('summary')).map(lookAt)));

/// All that an item needs to be seen whole.
const filesOf = (item: Shown) => [...new Set([
    item.file.sha256, smallPictureFor(item), pictureFor(item).sha256, ...item.tracks.map(track => track.file.sha256),
])];

/// They stay as long as there is room for them.
const letGo = (hashes: string[]) =>
    Promise.all(hashes.map(hash => invoke('media_cache_request', {action: 'unkeep', hash})));

const stopped = new Set<string>();

/// Keeps an item until the player removes it. The largest file comes first: what belongs to it is kept only with it.
export async function keep(item: Shown) {
    const files = filesOf(item), {kept} = await mediaCache('summary');
    stopped.delete(files[0]);
    ++coming.value;
    try {
        for (const hash of files) await ask('save', hash);
    } catch (refusal) {
        await letGo(files.filter(hash => !kept.includes(hash))).catch(() => {});
        await lookAt(item);
        if (!stopped.has(files[0])) throw refusal;
    } finally {
        --coming.value;
    }
}

export function stopKeeping(item: Shown) {
    stopped.add(item.file.sha256);
    return ask('cancel', item.file.sha256);
}

/// The small pictures stay for a while, so that the gallery still shows what it has. What another kept item of the
/// gallery needs too is still kept.
export async function removeCopy(item: Shown, gallery: Shown[]) {
    const [whole, ...others] = filesOf(item), kept = keptOf(gallery, await mediaCache('summary'));
    const needed = kept.filter(one => one.file.sha256 !== whole).flatMap(filesOf);
    await letGo(others.filter(hash => !needed.includes(hash)));
    await ask('remove', whole);
}
