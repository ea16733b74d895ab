import {useSignal} from '@preact/signals';
import {useEffect, useMemo, useRef} from 'preact/hooks';
import {keepEqual} from './equal';
import {queue} from './queue';
import {watch} from './watch';

/// What the core or the service answers to a page's question, or why it does not. It is asked by `look`; with `about`
/// also at once and whenever something of that changes, and with `seconds` every so often. The last answer stays until
/// the next is there, and one that comes late, when something else was asked or the same once more, does not count.
export function useAnswer<Value>(ask: () => Promise<Value>, about?: unknown[], seconds?: number) {
    const answer = useSignal<Value | null>(null), refusal = useSignal(''), isAsking = useSignal(!!about);
    const turn = useRef(0), question = useRef(ask), latest = useRef<Promise<void>>(null);
    question.current = ask;                                   // whoever holds an earlier `look` asks it too
    const askNow = async () => {
        const mine = ++turn.current, isWanted = () => mine === turn.current;
        isAsking.value = true;
        try {
            const told = await question.current();
            if (!isWanted()) return;
            answer.value = keepEqual(answer.value, told);
            refusal.value = '';
        } catch (refused) {
            if (isWanted()) refusal.value = (refused as Error).message;
        }
        if (isWanted()) isAsking.value = false;
    };
    const look = () => (latest.current = askNow());
    const inTurn = useMemo(queue, []);
    /// For a player who is quicker than the core: a change waits for the one before it, and goes by what holds then.
    const change = (act: (now: Value) => Promise<unknown>) => inTurn(async () => {
        await latest.current;                                 // it may have overtaken the look after that one
        return act(answer.peek()!).finally(look);
    });
    useEffect(() => {
        if (!about) return;
        refusal.value = '';
        const end = seconds ? watch(seconds, look) : void look();
        return () => {
            ++turn.current;
            end?.();
        };
    }, about);
    return {answer, refusal, isAsking, look, change};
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
