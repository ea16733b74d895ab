// Whether Friends & Chat has a text that is not sent yet, for whichever window is about to end the launcher.

const name = 'a text that is not sent';

/// Holds until the returned function is called, or the window is gone.
export function markUnsent(): () => void {
    let end = () => {};
    const ended = new Promise<void>(done => (end = done));
    void navigator.locks.request(name, {mode: 'shared'}, () => ended);
    return end;
}

export const isTextUnsent = async () => !!(await navigator.locks.query()).held?.some(lock => lock.name === name);
