// What goes on for longer than a moment, whatever the player does meanwhile. Each kind tells of itself in its own module:
// the side bar, and the questions before the launcher or a session ends, know nothing else of it.
import {listenToProgress} from './api';
import {joined} from './words';

/// Bytes, or whatever is counted. A total of 0: nobody can tell how far it is.
interface Step {
    done: number;
    total: number;
}

export type SideRow = 'downloads' | 'storage' | 'marketplace';
type End = 'session' | 'launcher';

interface LongWork {
    /// What breaks it off. Whatever ends with the player's session ends with the launcher too.
    endsWith: End;
    /// What the player loses by that or has to do again, in whole sentences. Nothing while none of it goes on.
    loss: () => string | false | undefined;
    /// Which rows tell how far it is.
    steps?: Partial<Record<SideRow, () => Step[]>>;
    /// For a page that does not hear of all by itself.
    look?: () => Promise<unknown>;
}

const kinds: LongWork[] = [];

/// Answers how to hear of the work's progress: there is no other way to, so that none can be left out here.
export function longWork(kind: LongWork) {
    kinds.push(kind);
    return listenToProgress;
}

export const stepsIn = (row: SideRow) => kinds.flatMap(({steps}) => steps?.[row]?.() ?? []);

/// How far they are together, from 0 to 1; nothing while that cannot be told.
export function shareDone(steps: Step[]): number | undefined {
    const total = steps.reduce((sum, {total}) => sum + total, 0);
    return total ? Math.min(1, steps.reduce((sum, {done}) => sum + done, 0) / total) : undefined;
}

/// One that cannot be looked at is as it was last known.
export const lookAtLongWork = () => Promise.allSettled(kinds.map(({look}) => look?.()));

export const lossesBy = (end: End) =>
    joined('\n', ...kinds.filter(({endsWith}) => end === 'launcher' || endsWith === end).map(({loss}) => loss()));
