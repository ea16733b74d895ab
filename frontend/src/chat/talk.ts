// Friends, what they write, and what the player writes to them.
import {computed, effect, signal} from '@preact/signals';
import {invoke, listen} from '../core/api';
import {keepEqual} from '../core/equal';
import {account} from '../core/state';
import {watch} from '../core/watch';
import {joined} from '../core/words';
import {askConversation, askConversations, askFriends, askPeople, type Conversation, type Person} from './answers';

/// Everybody with a relation to the player; null until the service has answered.
export const people = signal<Person[] | null>(null);
const conversations = signal<Conversation[]>([]);
/// Why what shows may be old, in the core's words.
export const refusal = signal('');
/// Whose conversation is open.
export const chosen = signal('');

/// What is being sent, and what was not, by the other's handle.
interface Unsent {
    to: string;
    text: string;
    /// Tells the service that a second try is no second message.
    requestKey: string;
}
export const sending = signal<Unsent[]>([]);
export const failed = signal<Record<string, Unsent & {reason: string}>>({});
/// What the player has written and not sent yet.
export const drafts = signal<Record<string, string>>({});
export const write = (to: string, text: string) => void (drafts.value = {...drafts.value, [to]: text});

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

/// Raised by whatever changes a conversation: an answer that was asked for before tells less than is known.
let changes = 0;

function keep(thread: Conversation) {
    const others = conversations.value.filter(({id}) => id !== thread.id);
    const known = conversationOf.value.get(thread.id);
    const isNew = thread.posts.length !== known?.posts.length;
    conversations.value = isNew ? [thread, ...others]
        : conversations.value.map(one => (one === known ? keepEqual(known, thread) : one));
}

async function askThread(action: 'thread' | 'watch', id: string) {
    const before = changes;
    const thread = await askConversation(action, {id});
    if (before === changes) keep(thread);
    refusal.value = '';
}

/// Looks for news in the open conversation. They count as read once the player looks at them.
async function lookAtChosen() {
    const id = chosen.value;
    if (!conversationOf.value.has(id)) return;
    await askThread('watch', id);
    if (conversationOf.value.get(id)!.unread && document.hasFocus()) await askThread('thread', id);
}

async function lookAtAll() {
    const before = changes;
    const [friends, threads] = await Promise.all([askPeople('snapshot'), askConversations()]);
    people.value = keepEqual(people.value, friends);
    if (before === changes) conversations.value = keepEqual(conversations.value, threads);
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

/// One after the other, so that they arrive in the order in which they were written.
let turn: Promise<unknown> = Promise.resolve();

export function send(to: string): Promise<unknown> {
    const text = (drafts.value[to] ?? '').trim(), before = failed.value[to];
    if (!text) return turn;
    const one = {to, text, requestKey: before?.text === text ? before.requestKey : crypto.randomUUID()};
    write(to, '');
    failed.value = without(failed.value, to);
    sending.value = [...sending.value, one];
    return (turn = turn.then(() => post(one)));
}

async function post(one: Unsent) {
    const {to, text, requestKey} = one, isOurs = () => sending.value.includes(one);    // the account may change
    if (!isOurs()) return;
    try {
        const thread = await askConversation('send', {id: to, text, requestKey});
        ++changes;
        keep(thread);
    } catch (refused) {
        if (!isOurs()) return;
        write(to, joined('\n', text, drafts.value[to]));
        failed.value = {...failed.value, [to]: {...one, reason: (refused as Error).message}};
    }
    sending.value = sending.value.filter(other => other !== one);
}

function without<Value>(record: Record<string, Value>, key: string) {
    const {[key]: _, ...rest} = record;
    return rest;
}

/// Makes friends, and no longer: "accept", "block" and the like.
export async function change(action: string, handle: string) {
    await askFriends(action, {handle});
    await lookAtAll();
}

function forget() {
    people.value = null;
    conversations.value = sending.value = [];
    drafts.value = failed.value = met.value = {};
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
    const turnAround = () => look(turnToTarget);
    listen('tolvu-social-route', turnAround);
    listen('tolvu-community-connection', turnAround);
    const signedIn = computed(() => (account.value?.phase === 'signed-in' ? account.value.accountKey : null));
    let before: string | null = null;
    effect(() => {
        if (!signedIn.value) return;
        if (signedIn.value !== before) forget();
        before = signedIn.value;
        void turnAround();
        return watch(4, () => look(lookAround));
    });
}
