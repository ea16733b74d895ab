// The library's layout follows the player's account, as long as sync is on.
import {computed, signal} from '@preact/signals';
import {invoke, type Refusal} from '../core/api';
import * as memory from '../core/memory';
import {queue} from '../core/queue';
import {list, orNull, received, record, text, wholeList} from '../core/received';
import type {Layout, SyncAction, SyncStamp, SyncStatus} from '../core/records';
import {account, collections, preferences, refresh} from '../core/state';

export type Collections = Layout['collections'];

export const syncStatus = signal<SyncStatus | null>(null);

/// That this player wants it on this PC, where another one's turn turns it off.
const wish = () => `library sync of ${account.value?.accountKey}`;
export const isWanted = () => !!memory.read(wish());
export const forgetWish = () => memory.forget(wish());

/// The core does one at a time.
const inTurn = queue();

export const sync = (action: SyncAction, expected?: SyncStamp | null) => inTurn(async () => {
    const status = await invoke('library_sync_control', {action, expected});
    syncStatus.value = status;
    if (status.active && status.stamp) memory.write(wish(), 'on');
    if (action === 'pause' || status.state === 'cleared') forgetWish();
    if (status.refreshed) await refresh();
    return status;
});

/// The player's collections with their hand-picked games.
export const ownCollections = computed((): Collections => {
    const games = Object.entries(preferences.value?.games ?? {}).sort(([one], [other]) => (one < other ? -1 : 1));
    return collections.value.map(one => ({
        ...one, games: games.filter(([, choices]) => choices.collections.includes(one.id)).map(([id]) => id),
    }));
});

/// All of them, for one of the two sides takes the other's place.
const layoutOfAccount = record<Layout>({
    collections: wholeList(record<Collections[number]>({id: text, name: text, games: list(text)})),
});

/// Without a readable record of what both sides last agreed on, the player starts as on a new PC.
async function beginAnew(refusal: Refusal) {
    if (refusal.code !== 'no_sync_record') throw refusal;
    await sync('pause');
    return sync('inspect');
}

/// What the account keeps, and the stamp by which the core knows that the player saw just that.
export async function lookAtAccount(): Promise<{stamp: SyncStamp; collections: Collections}> {
    const {stamp} = await sync('inspect').catch(beginAnew);
    if (!stamp) throw new Error('Your account cannot be asked now.');
    const data = {accountKey: stamp.accountKey};
    const {layout} = received<{layout: Layout | null}>(
        await invoke('hub_request', {action: 'library-preferences', data}), {layout: orNull(layoutOfAccount)});
    return {stamp, collections: layout?.collections ?? []};
}
