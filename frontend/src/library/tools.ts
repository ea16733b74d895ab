// Other programs on this PC that the player has connected. The core lists them to nobody, so the page remembers what it
// has connected itself, but never a token.
import {effect, signal} from '@preact/signals';
import {invoke} from '../core/api';
import {account, player} from '../core/state';

export interface Tool {
    id: string;
    port: number;
    /// The game that it is.
    gameId?: string;
    connectedAt: number;
}

export const tools = signal<Tool[]>([]);

/// Under this the account is kept whose tools they are.
const mark = 'tools of';
/// There may be others: this page was loaded anew since they were connected.
export const hasOthers = signal(!!sessionStorage.getItem(mark));

function forgetAll() {
    tools.value = [];
    hasOthers.value = false;
    sessionStorage.removeItem(mark);
}

export async function connect(gameId?: string) {
    const access = await invoke('desktop_api_connect', {gameId}), {id, port} = access;
    tools.value = [...tools.value, {id, port, gameId, connectedAt: Date.now()}];
    sessionStorage.setItem(mark, player.value!);
    return access;
}

export async function disconnect({id}: Tool) {
    await invoke('desktop_api_disconnect', {id});
    tools.value = tools.value.filter(tool => tool.id !== id);
    if (!tools.value.length && !hasOthers.value) forgetAll();
}

export async function disconnectAll() {
    await invoke('desktop_api_disconnect', {});
    forgetAll();
}

/// They go with the sign-in, which lasts offline too.
effect(() => {
    const owner = sessionStorage.getItem(mark);
    if (account.value && owner && owner !== account.value.accountKey) forgetAll();
});
