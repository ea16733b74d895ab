// What the player asks a service for, one after the other.
import {effect} from '@preact/signals';
import {Refusal} from './api';
import {queue} from './queue';
import {player} from './state';

const turns: Record<string, ReturnType<typeof queue>> = {};

let signIns = 0;
effect(() => {
    void player.value;
    ++signIns;
});

/// One request at a time about the same, so that each knows of the one before it. What waits while the player signs out
/// is not sent.
export function inTurn<Answer>(about: string, act: () => Promise<Answer>): Promise<Answer> {
    const asked = signIns;
    return (turns[about] ??= queue())(() => {
        if (asked !== signIns) throw new Refusal('You have signed out meanwhile.');
        return act();
    });
}
