// What the community service answers about people and their messages.
import {invoke} from '../core/api';
import {list, number, received, record, text, time} from '../core/received';

export interface Person {
    handle: string;
    name: string;
    about: string;
    relation: 'self' | 'friend' | 'incoming' | 'outgoing' | 'blocked' | 'none';
    /// What they do now; other words are their own.
    status: 'offline' | 'online' | 'playing' | string;
    gameId: string | null;
}

export interface Post {
    /// A handle.
    author: string;
    at: number;
    text: string;
}

/// With one person, whose handle is its id.
export interface Conversation {
    id: string;
    title: string;
    unread: number;
    posts: Post[];
}

const person = record<Person>({handle: text, name: text});
const post = record<Post>({author: text, text, at: time});
const conversation = record<Conversation>({id: text, title: text, posts: list(post)});

export const askFriends = (action: string, data: object = {}) => invoke('friend_request', {action, data});
const askMessages = (action: string, data: object = {}) => invoke('message_request', {action, data});

export const askPeople = async (action: 'snapshot' | 'lookup', data = {}) =>
    received<{people: Person[]}>(await askFriends(action, data), {people: list(person)}).people;

export const askConversations = async () =>
    received<{threads: Conversation[]}>(await askMessages('snapshot'), {threads: list(conversation)}).threads;

/// "watch" leaves it unread.
export const askConversation = async (
    action: 'thread' | 'watch' | 'send', data: {id: string; text?: string; requestKey?: string},
) => received<{thread: Conversation}>(await askMessages(action, data), {thread: conversation}).thread;

export const countUnread = async () =>
    received<{unread: number}>(await askMessages('notifications'), {unread: number}).unread;
