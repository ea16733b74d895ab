// Keeps the library the same here and on the player's account.
import {computed, effect} from '@preact/signals';
import {preferences} from '../core/state';
import {ownCollections, sync, syncStatus} from '../library/layout-sync';
import {tell} from '../parts/toast';
import {chooseLayout} from '../views/choose-layout';

const layout = computed(() => {
    if (!preferences.value) return '';
    const {view, sort, density, homeShelves, offline} = preferences.value.settings;
    return JSON.stringify([view, sort, density, homeShelves, ownCollections.value, offline]);
});

async function goOn() {
    const before = syncStatus.value?.state, {state} = await sync('auto');
    if (state === before) return;
    if (state === 'conflict')
        tell('Your library was changed here and on another PC.', {word: 'Choose…', act: chooseLayout});
    if (state === 'cleared') tell('The copy of your library on your account is gone, so it is no longer synced.');
}

/// Looks at the account's side at the start, and ten seconds after the last change here or the end of offline mode.
/// What fails is tried again with the next change.
export function followLayout() {
    let isFirst = true;
    effect(() => {
        if (!layout.value) return void (isFirst = true);
        const timer = setTimeout(() => goOn().catch(() => {}), isFirst ? 0 : 10_000);
        isFirst = false;
        return () => clearTimeout(timer);
    });
}
