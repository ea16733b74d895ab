// What the community service answers about discussions, guides, groups, people and all else: one form for everything.
import {invoke, type Refusal} from '../core/api';
import {key, list, number, optional, orNull, received, record, text, time} from '../core/received';
import {questionAt, type Area, type Verb} from './areas';

export interface Post {
    id: string;
    author: string | null;
    by: string | null;
    at: number | null;
    text: string;
    /// The player wrote it.
    mine?: boolean;
}

export interface Item {
    id: string;
    title: string;
    /// One line for lists.
    about: string | null;
    /// Handle and name of who wrote it.
    author: string | null;
    by: string | null;
    /// When it was written, and when it takes place.
    at: number | null;
    when: number | null;
    /// The game that it is about.
    projectId: string | null;
    /// How many keep it, and whether the player does.
    count: number | null;
    kept?: boolean;
    /// What is new to the player.
    unread: number | null;
    /// The player may change it. It counts its changes.
    mine?: boolean;
    revision: number | null;
    /// Nobody else sees it yet.
    draft?: boolean;
    /// Where it is from, on pages that gather items of several areas.
    area: string | null;
    /// These come only when it is asked for by itself.
    text: string | null;
    posts: Post[] | null;
    items: Item[] | null;
    /// That a person chose to show.
    games: string[] | null;
}

const post = record<Post>({
    id: key, text, author: optional(key), by: optional(text), at: optional(time),
});

export const item: (from: unknown) => Item | undefined = record<Item>({
    id: key, title: text, about: optional(text), author: optional(key), by: optional(text), at: optional(time),
    when: optional(time), projectId: optional(key), count: optional(number), unread: optional(number),
    revision: optional(number), area: optional(key), text: optional(text), posts: optional(list(post)),
    items: optional(list(from => item(from))), games: optional(list(key)),
});

/// They all take the same.
const ask = ({command}: Area, action: string, data: object) => invoke(command as 'forum_request', {action, data});

export interface Listed {
    items: Item[];
    /// What asks for the rest, added to the same question.
    more: object | null;
}

export async function askList(area: Area, data: object): Promise<Listed> {
    return received<Listed>(await ask(area, area.verbs.list!, data), {items: list(item), more: optional(record({}))});
}

/// By what its address names.
export const askItem = async (area: Area, id: string) =>
    received<{item: Item}>(await ask(area, ...questionAt(area, id)), {item}).item;

/// Answers the item as it is now; a removed one is gone. Some areas have one action for all changes, which is told what
/// is meant: "write:keep".
export async function askChange(area: Area, verb: Verb, data: object): Promise<Item | null> {
    const [action, operation] = area.verbs[verb]!.split(':');
    const answer = await ask(area, action, operation ? {...data, operation} : data);
    return received<{item: Item | null}>(answer, {item: orNull(item)}).item;
}

/// Somebody took it away, or it was never there.
export const isGone = ({code}: Refusal) => code === 'not_found';
