/// Waits for a slow service, but not for long: then it answers nothing, and the work goes on.
export const briefly = <Answer>(work: Promise<Answer>, patience = 2000): Promise<Answer | undefined> =>
    Promise.race([work, new Promise<undefined>(done => setTimeout(done, patience, undefined))]);
