// Answers may cross: one that was asked for earlier than what is known already tells nothing new.
import type {Signal} from '@preact/signals';
import {keepEqual} from './equal';

/// Is called with each question. What that gives tells, once the answer is there, whether it counts.
export function inOrder() {
    let asked = 0, known = 0;
    return () => {
        const mine = ++asked;
        return () => mine > known && !!(known = mine);
    };
}

/// For what is asked again and again, and known outside the pages that show it. Refusals are the caller's, or kept by
/// `withReason`.
export function keepLatest<Value>(known: Signal<Value>, ask: () => Promise<Value>): () => Promise<void> {
    const begin = inOrder();
    return async () => {
        const isNews = begin(), latest = await ask();
        if (isNews()) known.value = keepEqual(known.peek(), latest);
    };
}

/// Keeps in `refusal` why the last look brought nothing.
export function withReason(refusal: Signal<string>, look: () => Promise<unknown>): () => Promise<void> {
    const begin = inOrder();
    return async () => {
        const isNews = begin(), reason = await look().then(() => '', (refused: Error) => refused.message);
        if (isNews()) refusal.value = reason;
    };
}
