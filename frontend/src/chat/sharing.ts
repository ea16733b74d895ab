// Friends see which game the player plays, when the player wants that. The window tells it while it is open.
import {computed, effect, signal} from '@preact/signals';
import {invoke} from '../core/api';
import * as memory from '../core/memory';
import {account, refresh, running} from '../core/state';
import {askFriends} from './answers';

/// Each account on this computer decides for itself.
const key = computed(() => `shares-games ${account.value?.accountKey}`);
/// The game that this computer told, also one that was told before a crash.
const told = computed(() => `told-game ${account.value?.accountKey}`);
export const isSharing = signal(false);
effect(() => void (isSharing.value = memory.read(key.value) === 'yes'));

export function share(isOn: boolean) {
    memory.write(key.value, isOn ? 'yes' : 'no');
    isSharing.value = isOn;
}

async function playedNow() {
    if (!isSharing.value) return undefined;
    await refresh();
    return running.value.find(game => game.canShareGame);
}

/// Takes back only what this computer told: another one of the player's tells its own game.
export async function stopTelling() {
    if (!memory.read(told.value)) return;
    await askFriends('presence-game', {operation: 'stop'});
    memory.forget(told.value);
}

/// Whatever friends are shown and should not be, or the reverse, is put right.
async function tellGame() {
    const now = await askFriends('presence-heartbeat') as {gameId?: string | null} | null;
    const shown = now?.gameId, played = await playedNow();
    if (!played) {
        if (shown && shown === memory.read(told.value)) return stopTelling();
        return memory.forget(told.value);
    }
    memory.write(told.value, played.gameId);
    if (shown === played.gameId) return;
    await askFriends('presence-game', {gameId: played.gameId, pid: played.pid, startedAt: played.startedAt});
}

/// Also while the window is hidden: that is where it is during a game.
export function shareGames() {
    const isSignedIn = computed(() => account.value?.phase === 'signed-in');
    effect(() => {
        if (!isSignedIn.value) return;
        const tell = () => void tellGame().catch(() => {});   // the next time tells it
        const timer = setInterval(tell, 15_000);
        void isSharing.value;                                 // a change is told at once
        tell();
        return () => clearInterval(timer);
    });
}

export async function close() {
    void stopTelling().catch(() => {});
    await invoke('close_friends_chat');
}
