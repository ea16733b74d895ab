// The notes on a game, pinned above it. No window but the note's own may ask for it, so the overlay remembers how it
// looks.
import {signal} from '@preact/signals';
import {invoke} from '../core/api';
import * as memory from '../core/memory';
import {queue} from '../core/queue';
import type {Panel} from '../core/records';

type Look = Pick<Panel, 'gameId' | 'timer' | 'opacity'>;

/// Null while none is pinned above this game.
export const look = signal<Look | null>(null);

const remembered = 'pinned note';
const inTurn = queue();

/// What refuses it is that the note is gone: the player was offline for a moment, say.
export const arrange = (arranging: boolean) =>
    invoke('overlay_pin_arrange', {arranging}).catch(() => void (look.value = null));

export async function findNote(gameId: string) {
    const last = memory.readRecord<Look>(remembered);
    look.value = last?.gameId === gameId ? last : null;
    if (look.value) await arrange(false);
}

/// Short first lines are headings.
function divide(text: string) {
    const [first, ...rest] = text.trim().split('\n');
    const hasTitle = rest.length > 0 && [...first].length <= 80;
    return hasTitle ? {title: first, body: rest.join('\n').trim()} : {title: '', body: text.trim()};
}

export const pin = (text: string, next: Look) => inTurn(async () => {
    await invoke('overlay_pin_set', {panel: {...next, ...divide(text)}});
    memory.write(remembered, JSON.stringify(next));
    look.value = next;
});

export const unpin = () => inTurn(async () => {
    await invoke('overlay_pin_set', {panel: null});
    look.value = null;
});
