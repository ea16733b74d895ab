// Keeps the library the same here and on the player's account.
import {computed, effect} from '@preact/signals';
import {preferences} from '../core/state';
import {watch} from '../core/watch';
import {forgetWish, isWanted, lookAtAccount, ownCollections, sync, syncStatus} from '../library/layout-sync';
import {tell} from '../parts/toast';
import {chooseLayout, startSync} from '../views/choose-layout';

const layout = computed(() => {
    if (!preferences.value) return '';
    const {view, sort, density, homeShelves, offline} = preferences.value.settings;
    return JSON.stringify([view, sort, density, homeShelves, ownCollections.value, offline]);
});
const isThere = computed(() => layout.value !== '');

/// After another player's turn it goes on by itself, unless both sides have something to lose.
const beginAgain = () => startSync((question, choose) => void tell(question, {word: 'Choose…', act: () => {
    forgetWish();                                             // asked once; either choice turns it on
    choose();
}}));

async function goOn() {
    const before = syncStatus.value?.state, {state} = await sync('auto');
    if (state === before) return;
    if (state === 'conflict')
        tell('Your library was changed here and on another PC.', {word: 'Choose…', act: chooseLayout});
    if (state === 'cleared') tell('The copy of your library on your account is gone, so it is no longer synced.');
    if (state === 'off' && isWanted()) {
        await lookAtAccount();
        if (syncStatus.value!.hasCloudLayout) await beginAgain();
        else forgetWish();                                    // the copy on the account was taken away meanwhile
    }
}

/// Looks at the account's side when the library is there, when the player comes back to it and every few minutes while
/// it shows, so that only what two PCs changed within the same minutes is left to the player to choose. What changes here
/// goes there after ten seconds of rest, and so does the end of offline mode. What fails is tried again the next time.
export function followLayout() {
    let before = '', busyAt = 0;
    const look = () => {
        busyAt = Date.now();
        return goOn().catch(() => {});
    };
    effect(() => {
        if (!isThere.value) return void (syncStatus.value = null);
        busyAt = 0;
        return watch(180, async () => void (Date.now() - busyAt >= 60_000 && await look()));
    });
    effect(() => {
        const isChange = before && layout.value;
        before = layout.value;
        if (!isChange) return;
        busyAt = Date.now();
        const timer = setTimeout(look, 10_000);
        return () => clearTimeout(timer);
    });
}
