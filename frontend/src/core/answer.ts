import {useSignal} from '@preact/signals';
import {keepEqual} from './equal';

/// What the core answers to a page's own question, or why it does not. Nothing is there until `look` has asked.
export function useAnswer<Value>(ask: () => Promise<Value>) {
    const answer = useSignal<Value | null>(null), refusal = useSignal('');
    const look = async () => {
        try {
            const latest = await ask();
            answer.value = keepEqual(answer.value, latest);
            refusal.value = '';
        } catch (refused) {
            refusal.value = (refused as Error).message;
        }
    };
    return {answer, refusal, look};
}
