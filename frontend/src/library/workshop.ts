// Texture packs that keep themselves up to date once the player subscribes. The Workshop has them for one game.
import {computed, signal} from '@preact/signals';
import {invoke, type Refusal} from '../core/api';
import {keepLatest} from '../core/latest';
import {longWork} from '../core/long-work';
import {list, number, received, record, text} from '../core/received';
import type {Pack, PackSubscription} from '../core/records';
import {modChanges, withModTitles} from './mods';

export const gameWithPacks = 'zelda64';

/// What the service tells of a pack.
export interface Listing {
    listingId: string;
    storefrontPublicationId: string;
    title: string;
    about: string;
    author: string;
}

/// A pack of the service, one that the player has, or both.
export interface ListedPack {
    listingId: string;
    title: string;
    listing?: Listing;
    mine?: PackSubscription;
}

const listings = signal<Listing[]>([]), subscriptions = signal<PackSubscription[]>([]);

export const packs = computed<ListedPack[]>(() => {
    const mine = new Map(subscriptions.value.map(one => [one.listingId, one]));
    const listed = new Set(listings.value.map(one => one.listingId));
    return [
        ...listings.value.map(listing => ({...listing, listing, mine: mine.get(listing.listingId)})),
        ...subscriptions.value.filter(one => !listed.has(one.listingId)).map(one =>
            ({listingId: one.listingId, title: one.title || 'A texture pack', mine: one})),
    ];
});

/// What the game loads; changes whenever that does.
export const installedPacks = computed(() =>
    subscriptions.value.flatMap(({current, removing}) => (current && !removing ? [current.publicationId] : [])).join());

export const lookAtSubscriptions = keepLatest(subscriptions, () => invoke('workshop_subscriptions'));

export const lookAtListings = keepLatest(listings, async () => {
    const answer = await invoke('marketplace_request', {action: 'catalogue', data: {project: gameWithPacks}});
    const listing = record<Listing>({
        listingId: text, storefrontPublicationId: text, title: text, about: text, author: text,
    });
    return received(answer, {listings: list(listing)}).listings;
});

/// All versions of a pack that can be installed, the newest first.
export async function versionsOf({storefrontPublicationId}: Listing): Promise<Pack[]> {
    const answer = await invoke('marketplace_request', {action: 'workshop-versions', data: {storefrontPublicationId}});
    const pack = record<Pack>({publicationId: text, version: text, archiveSha256: text, archiveBytes: number});
    return received(answer, {versions: list(pack)}).versions;
}

/// A sentence of the core with mods and packs called by their titles. A pack's file is named after its listing.
export const withTitles = (sentence: string) =>
    withModTitles(sentence).replace(/tolvu-([\da-f-]{36})\.rtz/g, (file, listingId) => {
        const pack = packs.value.find(pack => pack.listingId === listingId);
        return pack?.listing?.title || pack?.mine?.title || file;
    });

export const {changes, change: changePack} = modChanges(lookAtSubscriptions, withTitles);

longWork({
    endsWith: 'launcher',
    loss: () => Object.values(changes.value).some(({bytes}) => bytes)
        && 'A texture pack is not installed yet. That ends now, and goes on when you install it again.',
});

/// Other packs that replace some of the same textures. The player may accept that by the token.
export interface Overlap {
    items: {fileName: string; sharedTextures: number}[];
    token: string;
}

export const overlapIn = (refusal: unknown) => (refusal as Refusal).details?.overlap as Overlap | undefined;
