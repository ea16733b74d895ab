// The player's notes on a game, which the community service keeps for all their computers. This one has a copy, so that
// they can be read and written at once, whatever the service does.
import {signal} from '@preact/signals';
import {invoke} from '../core/api';
import * as memory from '../core/memory';
import {queue} from '../core/queue';
import {received, text} from '../core/received';
import {account} from '../core/state';

export const notes = signal('');
/// The game whose notes the service has told since they were opened here, and since it last refused.
export const heard = signal('');
/// Why they are not saved, in the core's words.
export const refusal = signal('');

let opened = '', heardAt = 0;

const ask = async (action: 'get' | 'put', data: {gameId: string; text?: string}) =>
    received<{text: string}>(await invoke('overlay_notes_request', {action, data}), {text}).text;

/// The copy: what was written here, until the service has it, what the service had last, and what it may have got since
/// without an answer.
function copyOf(gameId: string) {
    const written = `notes of ${account.value?.accountKey} on ${gameId}`;
    return {written, known: `${written}, as last known`, sent: `${written}, as last sent`};
}

/// Another computer may have written meanwhile. Nothing is lost that either has.
function unite(found: string, known: (string | null)[], written: string) {
    if (known.includes(found) || written.includes(found)) return written;
    return found.includes(written) ? found : `${found}\n\n${written}`;
}

async function hear(gameId: string) {
    const {written, known, sent} = copyOf(gameId), found = await ask('get', {gameId}), here = memory.read(written);
    heardAt = Date.now();
    if (here !== null) memory.write(written, unite(found, [known, sent].map(memory.read), here));
    memory.write(known, found);
    if (opened !== gameId) return;                            // the overlay lies over another game by now
    notes.value = memory.read(written) ?? found;
    heard.value = gameId;
}

async function save(gameId: string) {
    const {written, known, sent} = copyOf(gameId), text = memory.read(written);
    if (text === null) return;
    memory.write(sent, text);
    await ask('put', {gameId, text});
    memory.write(known, text);
    memory.forget(sent);
    if (memory.read(written) === text) memory.forget(written);
}

const inTurn = queue();

/// Brings this computer and the service to the same text. Another one may have written since the service told its own,
/// but it is not asked at every pause in the player's typing.
export const agree = (gameId: string) => inTurn(async () => {
    let problem = '';
    try {
        if (heard.value !== gameId || Date.now() - heardAt > 3000) await hear(gameId);
        await save(gameId);
    } catch (refused) {
        problem = (refused as Error).message;
    }
    if (opened !== gameId) return;
    refusal.value = problem;
    if (problem) heard.value = '';
});

let pause: ReturnType<typeof setTimeout>;

export function write(gameId: string, text: string) {
    notes.value = text;
    memory.write(copyOf(gameId).written, text);
    clearTimeout(pause);
    pause = setTimeout(() => agree(gameId), 500);
}

export function open(gameId: string) {
    const {written, known} = copyOf(gameId);
    opened = gameId;
    heard.value = refusal.value = '';
    notes.value = memory.read(written) ?? memory.read(known) ?? '';
    return agree(gameId);
}
