// The launcher's own updates.
import {effect, signal} from '@preact/signals';
import {invoke} from './api';
import {keepLatest} from './latest';
import type {LauncherUpdate} from './records';
import {isLoaded, settings} from './state';
import {watch} from './watch';

export const update = signal<LauncherUpdate | null>(null);

export const lookAtUpdate = keepLatest(update, () => invoke('launcher_update_status'));

export async function checkForUpdates() {
    await invoke('launcher_update_check');
    await lookAtUpdate();
}

/// Whoever does not want updates by themselves may still want one look for them when the launcher opens.
export function follower() {
    let hasBegun = false;
    return async () => {
        await lookAtUpdate();
        if (hasBegun || !settings.value) return;
        hasBegun = true;
        if (!update.value!.automatic && settings.value.checkUpdatesOnStart) await checkForUpdates();
    };
}

/// The core tells pages nothing of them by itself.
export function followUpdates() {
    const follow = follower();
    effect(() => {
        void isLoaded.value;                                  // with the settings
        return watch(15, () => follow().catch(() => {}));
    });
}
