// Mods: those that were reviewed, as the program carries them for the pages, and those that the player keeps installed.
import {signal} from '@preact/signals';
import {invoke, type Refusal} from '../core/api';
import {keepLatest} from '../core/latest';
import {queue} from '../core/queue';
import type {ModSubscription} from '../core/records';
import {downloadsWait, runningOf} from '../core/state';

export interface ReviewedMod {
    id: string;
    title: string;
    author: string;
    text: string;
    game: string;
    category: string;
    version?: string;
    /// What the core calls it.
    names: string[];
    /// The launcher installs it; else the player does.
    installs?: true;
    /// And can go back to what was there before its last change.
    restores?: true;
    /// Mods that come with it.
    needs: string[];
    /// What the player must have, in words.
    requirements: string[];
}

export const reviewedMods = signal<ReviewedMod[]>([]);

export async function loadMods() {
    if (reviewedMods.value.length) return;
    const answer = await fetch('/data/mods.json');
    if (answer.ok) reviewedMods.value = await answer.json();
}

/// Those that the launcher installs into the game.
export const modsFor = (gameId: string) => reviewedMods.value.filter(mod => mod.installs && mod.game === gameId);

/// Whether what the game takes has to wait until the player stops playing it, or another.
export const comesAfterPlay = (gameId: string) => runningOf.value.has(gameId) || downloadsWait.value === 'play';

/// Two reasons why a mod does not come, as the core words them: these are stored with it, and have no code.
const reasons = {
    noFolder: "The game's local folder is unavailable.",
    paused: 'downloads are paused by your launcher settings.',
};

/// A sentence of the core, with what the player can do about it. Some games keep their mods in a folder that they make
/// when they first start. One that ends with the name of a mod's file is about a file that cannot be read.
export function withAdvice(sentence: string): string {
    if (sentence === reasons.noFolder)
        return `${sentence} Start the game once, or reset its working folder in its launch options.`;
    if (/ tolvu-[\da-f-]{36}\.\w+\./.test(sentence))
        return `${sentence} While you subscribe to it, its menu has “Repair its file”.`;
    if (!sentence.endsWith(reasons.paused) || !comesAfterPlay('')) return sentence;
    // A mod that waits has its subscription already, a pack has none yet.
    const then = sentence.startsWith('Workshop') ? 'Try again' : 'They go on';
    return `${sentence} ${then} when you have stopped playing.`;
}

/// The same with mods called by their titles.
export const withModTitles = (sentence: string) => reviewedMods.value.reduce(
    (text, {names, title}) => text.replace(new RegExp(`(?<![\\w-])(${names.join('|')})(?![\\w-])`, 'g'), () => title),
    withAdvice(sentence));

/// What happens to a mod.
export interface Change {
    what: string;
    /// How large the download is that belongs to it.
    bytes?: number;
    /// The player may stop it once its turn has come.
    canStop?: boolean;
}

/// The changes of one kind of mod, by the mods' ids. The core makes one at a time and refuses a second: here it waits
/// for its turn.
export function modChanges(look: () => Promise<unknown>, worded: (sentence: string) => string) {
    const changes = signal<Record<string, Change>>({}), inTurn = queue();
    async function change<Value>(id: string, {canStop, ...now}: Change, act: () => Promise<Value>) {
        changes.value = {...changes.value, [id]: now};
        try {
            return await inTurn(() => {
                changes.value = {...changes.value, [id]: {...now, canStop}};
                return act();
            });
        } catch (refusal) {
            throw Object.assign(refusal as Refusal, {message: worded((refusal as Refusal).message)});
        } finally {
            await look().catch(() => {});
            const {[id]: _, ...others} = changes.value;
            changes.value = others;
        }
    }
    return {changes, change};
}

export const stopMod = (id: string) => invoke('end_operation', {name: id});

/// By the mod's id.
export const modSubscriptions = signal<Record<string, ModSubscription>>({});

export const lookAtMods = keepLatest(modSubscriptions, async () => (await invoke('source_mod_snapshot')).entries);
