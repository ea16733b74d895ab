// What the community service answers about people and their messages. It is not ours: what cannot be shown is left out.
import {invoke, Refusal} from '../core/api';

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

const areTexts = (...values: unknown[]) => values.every(value => typeof value === 'string');
const isPerson = (one?: Person) => areTexts(one?.handle, one?.name);
const isPost = (one?: Post) => areTexts(one?.author, one?.text) && Number.isFinite(one!.at);
const isConversation = (one?: Conversation) =>
    areTexts(one?.id, one?.title) && Array.isArray(one!.posts) && one!.posts.every(isPost);

function expected<Value>(value: Value | false | undefined): Value {
    if (!value) throw new Refusal('The community service returned an unexpected response.');
    return value;
}

type Answer = {people?: Person[]; threads?: Conversation[]; thread?: Conversation} | null;

export const askFriends = (action: string, data: object = {}) => invoke('friend_request', {action, data});
const askMessages = (action: string, data: object = {}) =>
    invoke('message_request', {action, data}) as Promise<Answer>;

export async function askPeople(action: 'snapshot' | 'lookup', data = {}): Promise<Person[]> {
    const list = (await askFriends(action, data) as Answer)?.people;
    return expected(Array.isArray(list) && list).filter(isPerson);
}

export async function askConversations(): Promise<Conversation[]> {
    const list = (await askMessages('snapshot'))?.threads;
    return expected(Array.isArray(list) && list).filter(isConversation);
}

/// "watch" leaves it unread.
export async function askConversation(
    action: 'thread' | 'watch' | 'send', data: {id: string; text?: string; requestKey?: string},
): Promise<Conversation> {
    const thread = (await askMessages(action, data))?.thread;
    return expected(isConversation(thread) && thread);
}
