// What the community service answers about people and their messages.
import {invoke} from '../core/api';
import {key, list, number, optional, received, record, text, time} from '../core/received';

export interface Person {
    handle: string;
    name: string;
    about: string;
    relation: 'self' | 'friend' | 'incoming' | 'outgoing' | 'blocked' | 'none';
    /// What they do now; other words are their own.
    status: 'offline' | 'online' | 'playing' | string;
    gameId: string | null;
}

/// One of the player's films, or what is sent of it.
export interface Clip {
    id: string;
    title: string;
    /// Of any other state, or none, only trying tells more.
    state?: 'ready' | 'coming' | 'gone';
}

export interface Post {
    /// A handle.
    author: string;
    at: number;
    /// May be empty beside a clip.
    text: string;
    clip?: Clip | null;
}

/// With one person, whose handle is its id.
export interface Conversation {
    id: string;
    title: string;
    unread: number;
    posts: Post[];
}

const person = record<Person>({handle: text, name: text});
const clip = record<Clip>({id: key, title: text});
const message = record<Post>({author: text, text, at: time, clip: optional(clip)});
const post = (from: unknown) => {
    const sent = from as Partial<Post> | null;
    return message(sent?.clip ? {...sent, text: sent.text ?? ''} : sent);
};
const conversation = record<Conversation>({id: text, title: text, posts: list(post)});

export const askFriends = (action: string, data: object = {}) => invoke('friend_request', {action, data});
const askMessages = (action: string, data: object = {}) => invoke('message_request', {action, data});

export const askPeople = async (action: 'snapshot' | 'lookup', data = {}) =>
    received<{people: Person[]}>(await askFriends(action, data), {people: list(person)}).people;

export const askConversations = async () =>
    received<{threads: Conversation[]}>(await askMessages('snapshot'), {threads: list(conversation)}).threads;

interface Answer {
    thread: Conversation;
    /// Where clips are shared: a part of their addresses. Told by "thread" and "watch" only.
    nativeContext: {sessionTag: string} | null;
}

/// "watch" leaves it unread. A clip is one of `askClips` when it is sent, and that of the message when it is taken back.
export const askConversation = async (
    action: 'thread' | 'watch' | 'send' | 'remove-clip',
    data: {id: string; text?: string; clip?: string; requestKey?: string},
) => received<Answer>(await askMessages(action, data),
    {thread: conversation, nativeContext: optional(record({sessionTag: key}))});

/// The player's films that can be sent to somebody.
export const askClips = async (id: string) =>
    received<{clips: Clip[]}>(await askMessages('clip-options', {id}), {clips: list(clip)}).clips;

export const countUnread = async () =>
    received<{unread: number}>(await askMessages('notifications'), {unread: number}).unread;
