// The player's changes in the marketplace. The core notes each before it is sent, and it stays in doubt until the
// service has confirmed it, so that none is done twice and none is forgotten.
import {computed, signal} from '@preact/signals';
import {invoke} from '../core/api';
import {keepEqual} from '../core/equal';
import * as memory from '../core/memory';
import type {ListingDraft, MarketplaceRequest, Recovery} from '../core/records';
import {ownedByPlayer, player} from '../core/state';
import {inTurn} from '../core/turns';

/// The latest changes, the newest first; nothing until the core has told.
export const requests = ownedByPlayer<MarketplaceRequest[] | null>(null);
/// Those of which the service knows nothing: the player sends them now or removes them.
const lost = signal<ReadonlySet<string>>(new Set());
export const isLost = ({requestKey}: MarketplaceRequest) => lost.value.has(requestKey);
export const undecided = computed(() => (requests.value ?? []).filter(one => !one.receipt && isLost(one)));

/// The core makes one change at a time and refuses a second. Here it waits for its turn, and so does whatever else
/// needs the core's notes.
export const withNotes = <Answer>(act: () => Promise<Answer>) => inTurn('marketplace', act);

/// The keys of changes in doubt: the same change again is the same request.
const keys = new Map<string, string>();
/// Only the answer tells the new build's id, so it is still wanted when the change is settled in another way.
const needsAnswer = (change: string) => change.startsWith('build-reserve\n');

/// What a change was about, which the core's history does not tell.
interface Subject {
    title: string;
    /// The listing whose text it saves.
    listing?: string;
}
const placeOfSubjects = () => `subjects of the marketplace requests of ${player.peek()}`;
const subjects = () => memory.readRecord<Record<string, Subject>>(placeOfSubjects()) ?? {};
const keepSubjects = (all: Record<string, Subject>) => memory.write(placeOfSubjects(), JSON.stringify(all));
export const subjectOf = ({requestKey}: MarketplaceRequest): Subject | undefined => subjects()[requestKey];

/// The save of a listing that is in doubt. One whose subject got lost may be any listing's.
export const openSave = (listing: string) => requests.value?.find(one => one.action === 'listing-save' && !one.receipt
    && (subjectOf(one)?.listing ?? listing) === listing);

async function recover(operation: Recovery, requestKey?: string) {
    const {items, outcome} = await invoke(
        'marketplace_recover', {operation, requestKey, accountKey: player.peek() ?? ''});
    const known = new Set(items.map(one => one.requestKey)), told = subjects();
    const inDoubt = new Set(items.filter(one => !one.receipt).map(one => one.requestKey));
    for (const [change, key] of keys) if (!inDoubt.has(key) && !needsAnswer(change)) keys.delete(change);
    if (Object.keys(told).some(key => !known.has(key)))
        keepSubjects(Object.fromEntries(Object.entries(told).filter(([key]) => known.has(key))));
    lost.value = new Set([...lost.peek(), ...(outcome === 'unknown' ? [requestKey!] : [])]
        .filter(key => inDoubt.has(key)));
    requests.value = keepEqual(requests.peek(), items);
}

export const lookAtRequests = () => withNotes(() => recover('list'));
export const checkAgain = ({requestKey}: MarketplaceRequest) => withNotes(() => recover('check', requestKey));
export const sendNow = ({requestKey}: MarketplaceRequest) => withNotes(() => recover('retry', requestKey));
export const remove = ({requestKey}: MarketplaceRequest) => withNotes(() => recover('remove', requestKey));

/// Asks the service about every change in doubt. One that it cannot tell of now stays as it is.
export async function settleRequests() {
    await lookAtRequests();
    for (const request of requests.peek()!)
        if (!request.receipt) await checkAgain(request).catch(() => {});
}

/// With the members of every object in order, as the service writes it.
const sorted = (value: object) => JSON.stringify(value, (_, part) =>
    (part && typeof part === 'object' && !Array.isArray(part)
        ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1))) : part));

/// The service computes the same of what arrives.
export async function hashOf(action: string, data: object) {
    const bytes = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(`${action}\n${sorted(data)}`));
    return [...new Uint8Array(bytes)].map(byte => byte.toString(16).padStart(2, '0')).join('');
}

interface Change extends Subject {
    action: string;
    /// Texts, whole numbers and true or false.
    data: object;
    /// Of a listing, which the core keeps until the change is settled.
    listingDraft?: {lease: string; snapshot: ListingDraft};
}

/// Makes a change, and answers what the service says. While one is in doubt the same change only asks how it ended.
export const change = ({action, title, listing, data, listingDraft}: Change) => withNotes(async () => {
    const whole = {...data, accountKey: player.peek()}, name = `${action}\n${sorted(whole)}`;
    const requestKey = keys.get(name) ?? crypto.randomUUID(), sent = {...whole, requestKey};
    keys.set(name, requestKey);
    keepSubjects({...subjects(), [requestKey]: {title, listing}});
    try {
        const answer = await invoke(
            'marketplace_request', {action, data: sent, requestHash: await hashOf(action, sent), listingDraft});
        keys.delete(name);
        return answer;
    } finally {
        void lookAtRequests().catch(() => {});                // nobody waits for it: the service may be slow
    }
});

const words: Record<string, string> = {
    'listing-save': 'Text of the listing', 'build-reserve': 'Announcing a build', 'build-submit': 'Having it checked',
    'preview-publish': 'Publishing', 'preview-unpublish': 'Taking it back',
};
export const wordsFor = ({action}: MarketplaceRequest) =>
    words[action] ?? action[0].toUpperCase() + action.slice(1).replaceAll('-', ' ');
