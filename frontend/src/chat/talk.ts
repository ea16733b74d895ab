// Friends, what they write, and what the player writes to them.
import {computed, effect, signal} from '@preact/signals';
import {invoke, listen} from '../core/api';
import {keepEqual} from '../core/equal';
import {player} from '../core/state';
import {watch} from '../core/watch';
import {askConversation, askConversations, askFriends, askPeople, type Conversation, type Person} from './answers';
import {markUnsent} from './unsent';

/// Everybody with a relation to the player; null until the service has answered.
export const people = signal<Person[] | null>(null);
const conversations = signal<Conversation[]>([]);
/// Why what shows may be old, in the core's words.
export const refusal = signal('');
/// Whose conversation is open.
export const chosen = signal('');
/// Whether the page shows it. What arrives while it does not stays unread.
export const isInView = signal(true);

/// What the player has sent and the service has not confirmed yet.
export interface Message {
    /// A handle.
    to: string;
    text: string;
    /// Tells the service that a second try is no second message.
    requestKey: string;
    /// Why the last try failed, in the core's words. The next one is up to the player.
    refusal?: string;
}
export const outgoing = signal<Message[]>([]);
/// What the player is writing, by the other's handle.
export const drafts = signal<Record<string, string>>({});
export const write = (to: string, text: string) => void (drafts.value = {...drafts.value, [to]: text});

/// Somebody to whom the player has written what is not sent yet, or not for certain.
export const unreached = computed(() =>
    outgoing.value[0]?.to ?? Object.keys(drafts.value).find(to => drafts.value[to].trim()));

export const conversationOf = computed(() => new Map(conversations.value.map(one => [one.id, one])));

/// Whom the player came across, by handle.
const met = signal<Record<string, Person>>({});

/// Looks for people in the whole community: by a part of their names, or one by the handle.
export async function find(whom: {q: string} | {handle: string}): Promise<Person[]> {
    const found = await askPeople('lookup', whom);
    met.value = {...met.value, ...Object.fromEntries(found.map(person => [person.handle, person]))};
    return found;
}

/// Everybody with a relation to the player, whoever is in a conversation, and who was just picked.
export const personOf = computed(() => {
    const all = new Map((people.value ?? []).map(person => [person.handle, person]));
    const add = (handle: string, name: string) => {
        const unknown = {handle, name, about: '', status: 'offline', gameId: null};
        if (!all.has(handle)) all.set(handle, {...unknown, ...met.value[handle], relation: 'none'});
    };
    for (const {id, title} of conversations.value) add(id, title);
    const picked = met.value[chosen.value];
    if (picked) add(picked.handle, picked.name);
    return all;
});

/// Raised by whatever changes them here: an answer that was asked for before tells less than is known.
const changes = {people: 0, conversations: 0};

function keep(thread: Conversation) {
    const others = conversations.value.filter(({id}) => id !== thread.id);
    const known = conversationOf.value.get(thread.id);
    const isNew = thread.posts.length !== known?.posts.length;
    conversations.value = isNew ? [thread, ...others]
        : conversations.value.map(one => (one === known ? keepEqual(known, thread) : one));
}

async function askThread(action: 'thread' | 'watch', id: string) {
    const before = changes.conversations;
    const thread = await askConversation(action, {id});
    if (before === changes.conversations) keep(thread);
    refusal.value = '';
}

/// Looks for news in the open conversation. They count as read once the player looks at them.
async function lookAtChosen() {
    const id = chosen.value;
    if (!conversationOf.value.has(id)) return;
    await askThread('watch', id);
    if (conversationOf.value.get(id)!.unread && isInView.value && document.hasFocus()) await askThread('thread', id);
}

export async function lookAtAll() {
    const before = {...changes};
    const [friends, threads] = await Promise.all([askPeople('snapshot'), askConversations()]);
    if (before.people === changes.people) people.value = keepEqual(people.value, friends);
    if (before.conversations === changes.conversations) conversations.value = keepEqual(conversations.value, threads);
    refusal.value = '';
}

const look = (work: () => Promise<unknown>) =>
    work().catch(refused => void (refusal.value = (refused as Error).message));

let rounds = 0;

/// The open conversation each time, all others every third time; again at once after a refusal.
async function lookAround() {
    if (rounds === 0) await lookAtAll();
    rounds = (rounds + 1) % 3;
    await lookAtChosen();
}

export function open(handle: string) {
    chosen.value = handle;
    void look(() => (personOf.value.has(handle) ? lookAtChosen() : find({handle})));
}

/// With each person one after the other, so that messages arrive in the order in which they were written.
const turns = new Map<string, Promise<unknown>>();

function enqueue(message: Message): Promise<unknown> {
    outgoing.value = [...outgoing.value, message];
    const turn = (turns.get(message.to) ?? Promise.resolve()).then(() => post(message));
    turns.set(message.to, turn);
    return turn;
}

export async function send(to: string) {
    const text = (drafts.value[to] ?? '').trim();
    if (!text) return;
    write(to, '');
    await enqueue({to, text, requestKey: crypto.randomUUID()});
}

export const drop = (message: Message) => void (outgoing.value = outgoing.value.filter(one => one !== message));

export function sendAgain(message: Message) {
    drop(message);
    return enqueue({...message, refusal: undefined});
}

async function post(message: Message) {
    const {to, text, requestKey} = message, isOurs = () => outgoing.value.includes(message);  // the account may change
    if (!isOurs()) return;
    try {
        const thread = await askConversation('send', {id: to, text, requestKey});
        ++changes.conversations;
        keep(thread);
        drop(message);
    } catch (refused) {
        const refusal = (refused as Error).message;
        outgoing.value = outgoing.value.map(one => (one === message ? {...one, refusal} : one));
    }
}

/// Makes friends, and no longer: "accept", "block" and the like.
export async function change(action: string, handle: string) {
    await askFriends(action, {handle});
    ++changes.people;
    await lookAtAll();
}

function forget() {
    people.value = null;
    conversations.value = outgoing.value = [];
    drafts.value = met.value = {};
    chosen.value = '';
}

let opened = 0;

/// Whom the window was opened for, when that happened since.
async function turnToTarget() {
    const {target, revision} = await invoke('social_window_context');
    if (revision !== opened && target.handle) open(target.handle);
    opened = revision;
}

/// Follows the service while somebody is signed in and the window shows.
export function follow() {
    const isUnsent = computed(() => unreached.value !== undefined);
    effect(() => (isUnsent.value ? markUnsent('Friends & Chat') : undefined));
    const turnAround = () => look(turnToTarget);
    listen('tolvu-social-route', turnAround);
    listen('tolvu-community-connection', turnAround);
    let before: string | null = null;
    effect(() => {
        if (!player.value) return;
        if (player.value !== before) forget();
        before = player.value;
        void turnAround();
        return watch(4, () => look(lookAround));
    });
}
