// Where the player has written something that is not sent yet, for whichever window is about to end the launcher.

const prefix = 'not sent: ';

/// Holds until the returned function is called, or the window is gone.
export function markUnsent(where: 'Friends & Chat' | 'the community'): () => void {
    let end = () => {};
    const ended = new Promise<void>(done => (end = done));
    void navigator.locks.request(prefix + where, {mode: 'shared'}, () => ended);
    return end;
}

/// Says so in a sentence; without anything unsent there is none.
export async function textsUnsent(): Promise<string> {
    const held = (await navigator.locks.query()).held ?? [];
    const places = held.filter(({name}) => name?.startsWith(prefix)).map(({name}) => name!.slice(prefix.length));
    return places.length ? `What you wrote in ${[...new Set(places)].join(' and in ')} is not sent yet.` : '';
}
