/// Does one thing at a time, in the order in which they were asked for. One that fails holds up none that follows.
export function queue() {
    let last: Promise<unknown> = Promise.resolve();
    return <Answer>(act: () => Promise<Answer>): Promise<Answer> => {
        const done = last.then(act);
        last = done.catch(() => {});
        return done;
    };
}
