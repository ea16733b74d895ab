// Friends, what they write, and what the player writes to them.
import {computed, effect, signal} from '@preact/signals';
import {invoke, isRefused, listen} from '../core/api';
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
    /// When the player sent it.
    at: number;
    /// Why nobody knows whether it has arrived, in the core's words. The next try comes by itself.
    doubt?: string;
    /// Why it does not go out by itself any more, mostly in the core's words. The next try is up to the player.
    refusal?: string;
}

/// What the player writes to somebody.
interface Letter {
    draft: string;
    outgoing: Message[];
}
const empty: Letter = {draft: '', outgoing: []};

/// A draft is kept by the other's handle, and each message by that and its key: two windows that write to somebody at
/// once then write nothing of each other's over.
const parts = keepUnsent<Letter>('chat', ({draft, outgoing}) => !!draft.trim() || outgoing.length > 0);
const placeOf = (to: string, requestKey: string) => `${to} ${requestKey}`;

export const write = (to: string, draft: string) => (draft ? parts.put(to, {...empty, draft}) : parts.forget(to));
const put = (to: string, message: Message) =>
    parts.put(placeOf(to, message.requestKey), {...empty, outgoing: [message]});
export const drop = (to: string, requestKey: string) => parts.forget(placeOf(to, requestKey));

/// Earlier versions kept all that the player wrote to somebody in one.
effect(() => {
    for (const [to, {draft, outgoing}] of Object.entries(parts.all.value)) {
        if (to.includes(' ') || !outgoing.length) continue;
        outgoing.forEach((message, at) => put(to, {...message, at}));
        write(to, draft);
    }
});

/// By the other's handle.
const letters = computed(() => {
    const all = new Map<string, Letter>();
    for (const [place, {draft, outgoing}] of Object.entries(parts.all.value)) {
        const [to] = place.split(' '), others = all.get(to) ?? empty;
        all.set(to, {
            draft: others.draft || draft, outgoing: [...others.outgoing, ...outgoing].sort((a, b) => a.at - b.at),
        });
    }
    return all;
});
export const letterTo = (to: string) => letters.value.get(to) ?? empty;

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
const addressees = computed(() => [...letters.value.keys()].join(' '));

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

/// Behind all others, also when it was refused before. A time from when the clock was ahead does not count. What another
/// window left unsent when it was closed goes first.
function enqueue(to: string, message: Omit<Message, 'at'>): Promise<unknown> {
    const last = letterTo(to).outgoing.filter(isInTime).at(-1), at = Math.max(Date.now(), (last?.at ?? 0) + 1);
    put(to, {...message, at});
    return navigator.locks.request(turnOf(to), () =>
        postAll(to, letterTo(to).outgoing.filter(one => one.at <= at && !one.refusal)));
}

export async function send(to: string) {
    const text = letterTo(to).draft.trim();
    if (!text) return;
    const isSent = enqueue(to, {text, requestKey: crypto.randomUUID()});
    write(to, '');
    await isSent;
}

/// What the player is writing waits.
export const sendClip = (to: string, clip: Clip) => enqueue(to, {text: '', clip, requestKey: crypto.randomUUID()});

/// Then nobody can watch it any more.
export async function takeBack(to: string, clip: Clip) {
    const {thread} = await askConversation('remove-clip', {id: to, clip: clip.id});
    ++changes.conversations;
    keep(thread);
}

export const sendAgain = (to: string, {refusal: _, doubt: __, ...message}: Message) => enqueue(to, message);

/// What was on its way when its window ended. As long as any window sends to somebody, theirs can wait.
export function sendRest() {
    for (const [to, {outgoing}] of letters.value) {
        const rest = outgoing.filter(({refusal}) => !refusal);
        const sendAll = (turn: Lock | null) => turn && postAll(to, rest);
        if (rest.length) void navigator.locks.request(turnOf(to), {ifAvailable: true}, sendAll);
    }
}

async function postAll(to: string, messages: Message[]) {
    for (const {requestKey} of messages) {
        parts.takeOver(placeOf(to, requestKey));
        await post(to, requestKey);
    }
}

/// For so long a message goes out by itself. Later it may not fit any more. One that was not tried yet may have waited
/// as long again for the one before it.
const patience = 60_000;
const isInTime = ({at, doubt}: Message) => Math.abs(Date.now() - at) < (doubt ? patience : 2 * patience);

/// The player decides what becomes of it, and of all behind it, which would arrive without it.
function giveUp(to: string, {at}: Message) {
    for (const message of letterTo(to).outgoing.filter(one => one.at >= at && !one.refusal))
        put(to, {...message, refusal: message.doubt ?? 'This is still waiting to be sent.'});
}

/// Somebody else may have signed in before its turn or its answer: then it waits until its player is back.
async function post(to: string, requestKey: string) {
    const by = player.value;
    const waiting = () => (player.value === by ? letterTo(to).outgoing : [])
        .find(one => one.requestKey === requestKey && !one.refusal);
    for (let message = waiting(); message; message = waiting()) {
        const {text, clip} = message;
        if (!isInTime(message)) return giveUp(to, message);
        const answer = await askConversation('send', {id: to, text, clip: clip?.id, requestKey})
            .catch((refused: Error) => refused);
        if (!waiting()) return;
        if (!(answer instanceof Error)) {
            ++changes.conversations;
            keep(answer.thread);
            return drop(to, requestKey);
        }
        if (isRefused(answer)) return put(to, {...message, refusal: answer.message});
        put(to, {...message, doubt: answer.message});
        await new Promise(done => setTimeout(done, 2000));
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
