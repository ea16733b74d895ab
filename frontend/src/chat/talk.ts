// Friends, what they write, and what the player writes to them.
import {computed, effect, signal} from '@preact/signals';
import {invoke, listen} from '../core/api';
import {keepEqual} from '../core/equal';
import {player} from '../core/state';
import {keepUnsent} from '../core/unsent';
import {watch} from '../core/watch';
import {
    askConversation, askConversations, askFriends, askPeople, type Clip, type Conversation, type Person,
} from './answers';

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
    text: string;
    clip?: Clip;
    /// Tells the service that a second try is no second message.
    requestKey: string;
    /// Why the last try failed, in the core's words. The next one is up to the player.
    refusal?: string;
}

/// What the player writes to somebody.
interface Letter {
    draft: string;
    outgoing: Message[];
}
const empty: Letter = {draft: '', outgoing: []};

/// By the other's handle.
const letters = keepUnsent<Letter>('chat', ({draft, outgoing}) => !!draft.trim() || outgoing.length > 0);
export const letterTo = (to: string) => letters.all.value[to] ?? empty;

function put(to: string, change: Partial<Letter>) {
    const letter = {...letterTo(to), ...change};
    if (letter.draft || letter.outgoing.length) letters.put(to, letter);
    else letters.forget(to);
}
export const write = (to: string, draft: string) => put(to, {draft});

export const conversationOf = computed(() => new Map(conversations.value.map(one => [one.id, one])));

/// What addresses of clips have to name, by the other's handle. Null where none are shared.
export const clipTagOf = signal<Record<string, string | null>>({});

/// Whom the player came across, by handle.
const met = signal<Record<string, Person>>({});

/// Looks for people in the whole community: by a part of their names, or one by the handle.
export async function find(whom: {q: string} | {handle: string}): Promise<Person[]> {
    const found = await askPeople('lookup', whom);
    met.value = {...met.value, ...Object.fromEntries(found.map(person => [person.handle, person]))};
    return found;
}

/// Those to whom the player writes, which changes less often than what he writes.
const addressees = computed(() => Object.keys(letters.all.value).join(' '));

/// Everybody with a relation to the player, whoever is in a conversation or about to be, and who was just picked.
export const personOf = computed(() => {
    const all = new Map((people.value ?? []).map(person => [person.handle, person]));
    const add = (handle: string, name: string) => {
        const unknown = {handle, name, about: '', status: 'offline', gameId: null};
        if (!all.has(handle)) all.set(handle, {...unknown, ...met.value[handle], relation: 'none'});
    };
    for (const {id, title} of conversations.value) add(id, title);
    for (const handle of [chosen.value, ...addressees.value.split(' ')])
        if (met.value[handle]) add(handle, met.value[handle].name);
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
    const {thread, nativeContext} = await askConversation(action, {id});
    if (before === changes.conversations) keep(thread);
    clipTagOf.value = keepEqual(clipTagOf.value, {...clipTagOf.value, [id]: nativeContext?.sessionTag ?? null});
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
    const strangers = addressees.value.split(' ').filter(handle => handle && !personOf.value.has(handle));
    await Promise.allSettled(strangers.map(handle => find({handle})));
}

const look = (work: () => Promise<unknown>) =>
    work().catch(refused => void (refusal.value = (refused as Error).message));

let rounds = 0;

/// The open conversation each time, all others every third time; again at once after a refusal.
async function lookAround() {
    sendRest();
    if (rounds === 0) await lookAtAll();
    rounds = (rounds + 1) % 3;
    await lookAtChosen();
}

export function open(handle: string) {
    chosen.value = handle;
    void look(() => (personOf.value.has(handle) ? lookAtChosen() : find({handle})));
}

/// Held by whichever window sends to somebody: one message after the other, so that they arrive in the order in which
/// they were written, and each once.
const turnOf = (to: string) => `sends to ${to}`;

/// Behind all others, also when it was refused before.
function enqueue(to: string, message: Message, change: Partial<Letter> = {}): Promise<unknown> {
    const others = letterTo(to).outgoing.filter(one => one.requestKey !== message.requestKey);
    put(to, {...change, outgoing: [...others, message]});
    return navigator.locks.request(turnOf(to), () => post(to, message));
}

export async function send(to: string) {
    const text = letterTo(to).draft.trim();
    if (text) await enqueue(to, {text, requestKey: crypto.randomUUID()}, {draft: ''});
}

/// What the player is writing waits.
export const sendClip = (to: string, clip: Clip) => enqueue(to, {text: '', clip, requestKey: crypto.randomUUID()});

/// Then nobody can watch it any more.
export async function takeBack(to: string, clip: Clip) {
    const {thread} = await askConversation('remove-clip', {id: to, clip: clip.id});
    ++changes.conversations;
    keep(thread);
}

export const drop = (to: string, requestKey: string) =>
    put(to, {outgoing: letterTo(to).outgoing.filter(one => one.requestKey !== requestKey)});

export const sendAgain = (to: string, {refusal: _, ...message}: Message) => enqueue(to, message);

/// What was on its way when its window ended. As long as any window sends to somebody, theirs can wait.
export function sendRest() {
    for (const [to, {outgoing}] of Object.entries(letters.all.value)) {
        const rest = outgoing.filter(({refusal}) => !refusal);
        const sendAll = async (turn: Lock | null) => {
            if (turn) for (const message of rest) await post(to, message);
        };
        if (rest.length) void navigator.locks.request(turnOf(to), {ifAvailable: true}, sendAll);
    }
}

/// Somebody else may have signed in before its turn or its answer: then it waits until its player is back.
async function post(to: string, {text, clip, requestKey}: Message) {
    const by = player.value;
    if (!letterTo(to).outgoing.some(one => one.requestKey === requestKey)) return;
    const answer = await askConversation('send', {id: to, text, clip: clip?.id, requestKey})
        .catch((refused: Error) => refused);
    if (player.value !== by) return;
    if (answer instanceof Error) {
        const refusal = answer.message, {outgoing} = letterTo(to);
        return put(to, {outgoing: outgoing.map(one => (one.requestKey === requestKey ? {...one, refusal} : one))});
    }
    ++changes.conversations;
    keep(answer.thread);
    drop(to, requestKey);
}

/// Makes friends, and no longer: "accept", "block" and the like.
export async function change(action: string, handle: string) {
    await askFriends(action, {handle});
    ++changes.people;
    await lookAtAll();
}

function forget() {
    people.value = null;
    conversations.value = [];
    clipTagOf.value = {};
    met.value = {};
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
    let before: string | null = null;
    effect(() => {
        if (!player.value) return;
        if (player.value !== before) forget();
        before = player.value;
        void turnAround();
        return watch(4, () => look(lookAround));
    });
}
