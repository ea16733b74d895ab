// The player's games: what the catalogue, the library and the player's own choices say of each, in one record.
import {computed} from '@preact/signals';
import {keepEqual} from '../core/equal';
import type {Activity, Collection, CollectionRules, Entry, GamePreferences, Settings, WebGame} from '../core/records';
import {choicesOf, collections, entries, entryOf, preferences, titleOfGame, webGameOf} from '../core/state';
import {noLaterThanNow} from '../core/words';
import {projectOf, type Project} from './catalogue';

export interface Game {
    id: string;
    title: string;
    category: string;
    project?: Project;
    entry?: Entry;
    /// It is played on a web page.
    web?: WebGame;
    choices: GamePreferences;
    activity?: Activity;
}

const known = new Map<string, Game>();

/// The same record as before while nothing about the game has changed.
export function gameOf(id: string): Game {
    const project = projectOf.value.get(id), entry = entryOf.value.get(id), web = webGameOf.value.get(id);
    const choices = choicesOf(id);
    const game = keepEqual(known.get(id), {
        id, project, entry, web, choices,
        title: choices.artwork?.title || project?.title || entry?.title || web?.title || id,
        category: project?.category ?? 'Games',
        activity: preferences.value?.activity[id],
    });
    known.set(id, game);
    return game;
}

titleOfGame.value = gameId => gameOf(gameId).title;

/// A game of the player's own that was removed, and a web game that was unpinned, leave only his choices.
export const isThere = ({entry, web, project}: Game) => !!(entry || web || project);

/// How it is played at once, if it can be. A game with an edition for the browser is there as soon as the player keeps
/// it, as playing that edition does.
export const wayToPlay = ({entry, web, project, choices}: Game) =>
    (entry ? 'program' : web || project?.browser && choices.librarySaved ? 'page' : undefined);

/// Whatever is installed, and whatever the player keeps in the library without it.
export const library = computed<Game[]>(() => {
    const ids = new Set(entries.value.map(entry => entry.gameId));
    for (const [id, choices] of Object.entries(preferences.value?.games ?? {}))
        if (choices.librarySaved || choices.favorite || choices.pinned) ids.add(id);
    return [...ids].map(gameOf).filter(isThere);
});

/// A rule without a text admits everything.
const same = (rule: string, value = '') => !rule.trim() || rule.trim().toLowerCase() === value.toLowerCase();

/// A game belongs to a smart collection when it meets every rule that is set.
export function meets(game: Game, rules: CollectionRules): boolean {
    const {choices} = game;
    return (!rules.installed || !!game.entry) && (!rules.favorite || choices.favorite)
        && (!rules.unplayed || !game.activity?.launches) && same(rules.platform, game.project?.original)
        && same(rules.kind, game.project?.kind) && (!rules.backlog || choices.backlog === rules.backlog)
        && (!rules.tag.trim() || choices.tags.some(tag => same(rules.tag, tag)));
}

/// The games of every collection that is picked by hand.
const picked = computed(() => {
    const games = new Map<string, Game[]>();
    for (const {id} of collections.value) games.set(id, []);
    for (const [id, {collections}] of Object.entries(preferences.value?.games ?? {}))
        for (const one of collections) games.get(one)?.push(gameOf(id));
    return games;
});

export function gamesIn({id, rules}: Collection): Game[] {
    if (rules) return library.value.filter(game => !game.choices.hidden && meets(game, rules));
    return (picked.value.get(id) ?? []).filter(isThere);
}

/// Made when titles are first compared: that takes longer than drawing a page.
let titles: Intl.Collator | undefined;
const byTitle = (a: Game, b: Game) =>
    (titles ??= new Intl.Collator('en', {numeric: true})).compare(a.title, b.title);
const largest = (read: (game: Game) => number | undefined) => (a: Game, b: Game) =>
    (read(b) ?? 0) - (read(a) ?? 0) || byTitle(a, b);

/// Whoever plays through midnight has played today.
export const lastPlay = (activity?: Activity) =>
    noLaterThanNow(Math.max(activity?.lastPlayed ?? 0, activity?.sessions[0]?.endedAt ?? 0));

export const orders: Record<Settings['sort'], (a: Game, b: Game) => number> = {
    title: byTitle,
    recent: largest(game => lastPlay(game.activity)),
    added: largest(game => game.entry && noLaterThanNow(game.entry.addedAt)),
    playtime: largest(game => game.activity?.totalSeconds),
};
