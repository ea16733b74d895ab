// What can be achieved in each game, as the program carries it for the pages, and what the player's saves have shown.
import {signal} from '@preact/signals';
import {progress} from '../core/state';

export interface Achievement {
    id: string;
    title: string;
    text: string;
    /// It would tell too much to whoever has not reached it.
    hidden?: true;
    /// The value at which it is reached.
    goal: number;
    /// What the value counts, as far as a player would count it, and how much of it makes one.
    measure?: string;
    per?: number;
}

export interface Series {
    /// Names of the game's saves, with at most one "*" each.
    saves: string[];
    /// Why the player should choose the folder of the saves.
    note?: string;
    achievements: Achievement[];
}

const series = signal<Record<string, Series>>({});

export const seriesOf = (gameId: string): Series | undefined => series.value[gameId];

export async function loadAchievements() {
    const answer = await fetch('/data/achievements.json');
    if (answer.ok) series.value = await answer.json();
}

export interface Reached extends Achievement {
    at: number;
}

export interface Coming extends Achievement {
    value: number;
    /// How far the player is, from 0 to 1.
    share: number;
}

/// Those that the player has reached, the last one first, and those to come in their order.
export function standing(gameId: string): {reached: Reached[]; coming: Coming[]} {
    const all = seriesOf(gameId)?.achievements ?? [], {unlocked, status} = progress.value;
    const seen = unlocked[gameId] ?? {}, values = status[gameId]?.goalProgress ?? {};
    const reached = all.filter(({id}) => seen[id]).map(one => ({...one, at: seen[one.id].detectedAt}));
    return {
        reached: reached.reverse().sort((a, b) => b.at - a.at),
        coming: all.filter(({id}) => !seen[id]).map(one => {
            const value = Math.min(values[one.id] ?? 0, one.goal);
            return {...one, value, share: value / one.goal};
        }),
    };
}

/// "Hearts: 6 of 10"
export function measured({measure, per = 1, goal, value}: Coming): string {
    const whole = (value: number) => Math.floor(value / per).toLocaleString('en');
    return measure ? `${measure}: ${whole(value)} of ${whole(goal)}` : '';
}
