// The pictures and videos that creators published of a game, and the copies of them on this computer.
import {signal} from '@preact/signals';
import {invoke} from '../core/api';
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

async function ask(action: 'save' | 'status' | 'cancel' | 'remove', hash: string) {
    learn(await invoke('media_cache_request', {action, hash}) as MediaCopy);
}

/// Without an answer there is nothing to show of a copy.
export const lookAt = (item: Shown) => ask('status', item.file.sha256).catch(() => {});

/// All that an item needs to be seen whole.
const filesOf = (item: Shown) => [...new Set([
    item.file.sha256, smallPictureFor(item), pictureFor(item).sha256, ...item.tracks.map(track => track.file.sha256),
])];

const stopped = new Set<string>();

/// Keeps an item until the player removes it. The largest file comes last: when it is there, all is.
export async function keep(item: Shown) {
    const [whole, ...others] = filesOf(item);
    stopped.delete(whole);
    try {
        for (const hash of others) await ask('save', hash);
        await ask('save', whole);
    } catch (refusal) {
        await lookAt(item);
        if (!stopped.has(whole)) throw refusal;
    }
}

export function stopKeeping(item: Shown) {
    stopped.add(item.file.sha256);
    return ask('cancel', item.file.sha256);
}

/// The small pictures stay as long as there is room for them, so that the gallery still shows what it has.
export async function removeCopy(item: Shown) {
    const [whole, ...others] = filesOf(item);
    for (const hash of others) await invoke('media_cache_request', {action: 'unkeep', hash});
    await ask('remove', whole);
}

export const mediaCache = (action: 'summary' | 'clear') =>
    invoke('media_cache_request', {action}) as Promise<MediaCache>;
