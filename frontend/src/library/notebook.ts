// The player's notes on a game, which the community service keeps for all their computers.
import {signal} from '@preact/signals';
import {invoke} from '../core/api';
import {queue} from '../core/queue';
import {received, text} from '../core/received';
import {account} from '../core/state';

/// Null until the service has answered.
export const notes = signal<string | null>(null);
/// Why they are not saved, in the core's words.
export const refusal = signal('');

const ask = async (action: 'get' | 'put', data: {gameId: string; text?: string}) =>
    received<{text: string}>(await invoke('overlay_notes_request', {action, data}), {text}).text;

/// The window may go in the middle of a sentence. What the service does not have yet is kept on this computer.
const unsaved = (gameId: string) => `notes of ${account.value?.accountKey} on ${gameId}`;

const inTurn = queue();

async function save(gameId: string) {
    const text = localStorage.getItem(unsaved(gameId));
    if (text === null) return;
    try {
        await ask('put', {gameId, text});
        if (localStorage.getItem(unsaved(gameId)) === text) localStorage.removeItem(unsaved(gameId));
        refusal.value = '';
    } catch (refused) {
        refusal.value = (refused as Error).message;
    }
}

const saveInTurn = (gameId: string) => inTurn(() => save(gameId));

let pause: ReturnType<typeof setTimeout>;

export function write(gameId: string, text: string) {
    notes.value = text;
    localStorage.setItem(unsaved(gameId), text);
    clearTimeout(pause);
    pause = setTimeout(() => saveInTurn(gameId), 500);
}

let opened = '';

export async function open(gameId: string) {
    opened = gameId;
    notes.value = localStorage.getItem(unsaved(gameId));
    if (notes.value !== null) return saveInTurn(gameId);
    try {
        const found = await ask('get', {gameId});
        if (opened !== gameId) return;                        // the overlay lies over another game by now
        notes.value ??= found;
        refusal.value = '';
    } catch (refused) {
        refusal.value = (refused as Error).message;
    }
}
