import {untracked} from '@preact/signals';

/// Looks now, every so many seconds while the window shows, and when the player comes back to it; never twice at once.
export function watch(seconds: number, look: () => Promise<unknown>): () => void {
    let isLooking = false;
    const again = async () => {
        if (isLooking || document.hidden) return;
        isLooking = true;
        await look().finally(() => (isLooking = false));
    };
    const timer = setInterval(again, seconds * 1000), ended = new AbortController();
    addEventListener('focus', again, ended);
    document.addEventListener('visibilitychange', again, ended);
    void untracked(again);
    return () => {
        clearInterval(timer);
        ended.abort();
    };
}
