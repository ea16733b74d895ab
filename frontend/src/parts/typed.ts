// What players type into fields that save by themselves. Where it cannot be saved it stays, also when they leave the
// page and come back, and is tried again whenever they leave the field, its page or the launcher.
import {signal} from '@preact/signals';
import {briefly} from '../core/briefly';
import {player} from '../core/state';

interface Typed {
    /// Who typed it. Whoever else signs in neither sees nor saves it.
    by: string | null;
    text: string;
    save: (text: string) => Promise<unknown>;
    /// Refused, it is gone, and what holds shows again.
    isExact?: boolean;
    isRefused?: boolean;
}

/// By the player and the field's place. Nothing for a field that shows what is saved.
export const typed = signal<Record<string, Typed>>({});

export const type = (place: string, one: Typed) => void (typed.value = {...typed.peek(), [place]: one});

/// What is being saved, by its place. It counts as what holds there.
const underWay = new Map<string, {text: string; done: Promise<unknown>}>();

/// Saves a text that differs from what holds.
export function saveChange(place: string, text: string, held: string, save: (text: string) => unknown) {
    const last = underWay.get(place);
    if (text === (last?.text ?? held)) return last?.done;
    const done = (async () => save(text))().finally(() => underWay.get(place) === mine && underWay.delete(place));
    const mine = {text, done};
    underWay.set(place, mine);
    return done;
}

/// What is typed meanwhile waits for the next time.
export async function saveTyped(place: string) {
    const one = typed.peek()[place], isNewest = () => typed.peek()[place]?.text === one.text;
    try {
        await one.save(one.text);
    } catch (refusal) {
        if (isNewest()) one.isExact ? forgetTyped(place) : type(place, {...one, isRefused: true});
        throw refusal;
    }
    if (isNewest()) forgetTyped(place);
}

export function forgetTyped(place: string) {
    const {[place]: _, ...others} = typed.peek();
    typed.value = others;
}

/// Answers whether something is left that cannot be saved, or not soon: who leaves waits for no slow service.
export async function saveAllTyped(patience = 2000): Promise<boolean> {
    const mine = Object.keys(typed.peek()).filter(place => typed.peek()[place].by === player.peek());
    await briefly(Promise.allSettled(mine.map(saveTyped)), patience);
    return Object.keys(typed.peek()).length > 0;
}
