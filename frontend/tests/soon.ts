/// Waits for what a page does by itself, and on a busy machine for longer. Whoever asks says then what was to hold.
export async function soon(holds: () => boolean) {
    const patience = performance.now() + 10_000;
    while (!holds() && performance.now() < patience) await new Promise(done => setTimeout(done, 5));
}
