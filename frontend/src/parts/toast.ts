// Messages to the player, which `Toasts` shows.
import {signal} from '@preact/signals';

/// What a message offers besides reading it: a way back, or a way there.
interface Offer {
    word: string;
    act: () => unknown;
    /// The player did so elsewhere. The message goes then.
    isTaken?: () => boolean;
}

export interface Told {
    text: string;
    offer?: Offer;
    /// For how long it can be read, in milliseconds.
    stay: number;
}

export const told = signal<Told[]>([]);
const most = 4;

/// Here and below the list is only peeked at: whoever tells something in an effect must not follow all messages.
export const dismiss = (one: Told) => void (told.value = told.peek().filter(other => other !== one));

/// Says briefly what was done or has happened. Messages stand above each other and go by themselves, but never from
/// under the pointer; the same one is not shown twice. What is answered takes it away earlier.
export function tell(text: string, offer?: Offer, stay = offer ? 10_000 : 6_000): () => void {
    const one = {text, offer, stay};
    told.value = [...told.peek().filter(other => other.text !== text), one].slice(-most);
    return () => dismiss(one);
}
