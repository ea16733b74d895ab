import {useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {keepEqual} from './equal';

/// What the core answers to a page's own question, or why it does not. It is asked by `look`, and with `about` also at
/// once and whenever something of that changes.
export function useAnswer<Value>(ask: () => Promise<Value>, about?: unknown[]) {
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
    useEffect(() => void (about && look()), about);
    return {answer, refusal, look};
}

/// The answer to a question that the player can change. The last one stays until the next is there, and whatever comes
/// late for an earlier question does not count.
export function useLatest<Value>(question: string, ask: () => Promise<Value>) {
    const answer = useSignal<Value | null>(null), refusal = useSignal(''), isAsking = useSignal(true);
    const turn = useRef(0);
    const look = async () => {
        const mine = ++turn.current, isWanted = () => mine === turn.current;
        isAsking.value = true;
        refusal.value = '';
        try {
            const latest = await ask();
            if (isWanted()) answer.value = latest;
        } catch (refused) {
            if (isWanted()) refusal.value = (refused as Error).message;
        }
        if (isWanted()) isAsking.value = false;
    };
    useEffect(() => {
        void look();
        return () => void ++turn.current;
    }, [question]);
    return {answer, refusal, isAsking, look};
}

/// What the player types, once there is a pause in it: each search is a question to a service.
export function useSettled(text: string, settle?: () => void): string {
    const settled = useSignal(text);
    useEffect(() => {
        const pause = setTimeout(() => {
            if (settled.value === text) return;
            settle?.();
            settled.value = text;
        }, 300);
        return () => clearTimeout(pause);
    }, [text]);
    return settled.value;
}
