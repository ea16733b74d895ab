import {effect, untracked} from '@preact/signals';

/// Looks now, every so many seconds while the window shows, and when the player comes back to it; never twice at once.
/// How many seconds may follow from signals: another pace is no reason to look at once.
export function watch(seconds: number | (() => number), look: () => Promise<unknown>): () => void {
    let isLooking = false;
    const again = async () => {
        if (isLooking || document.hidden) return;
        isLooking = true;
        await look().finally(() => (isLooking = false));
    };
    const ended = new AbortController(), endTimer = effect(() => {
        const timer = setInterval(again, (typeof seconds === 'number' ? seconds : seconds()) * 1000);
        return () => clearInterval(timer);
    });
    addEventListener('focus', again, ended);
    document.addEventListener('visibilitychange', again, ended);
    void untracked(again);
    return () => {
        endTimer();
        ended.abort();
    };
}
