import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import type {Conversation, Post} from '../src/chat/answers';
import {localStorage} from './local-storage';
import {soon} from './soon';

/// The locks of all windows, each with what holds it last.
const locks = new Map<string, Promise<unknown>>();
const request = async (name: string, ...rest: unknown[]) => {
    const hold = rest.pop() as (lock: object | null) => unknown, [how] = rest as LockOptions[];
    if (how?.ifAvailable && locks.has(name)) return hold(null);
    const turn = (locks.get(name) ?? Promise.resolve()).then(() => hold({name}));
    locks.set(name, turn);
    await turn;
    if (locks.get(name) === turn) locks.delete(name);
};
Object.defineProperty(globalThis, 'navigator', {value: {locks: {request}}});
const document = {hidden: true, hasFocus: () => true, addEventListener() {}};
Object.assign(globalThis, {window: new EventTarget(), document, localStorage, addEventListener() {}});

const {account} = await import('../src/core/state');
const {
    change, conversationOf, drop, letterTo, lookAtAll, open, people, send, sendAgain, sendClip, sendRest, takeBack,
    write,
} = await import('../src/chat/talk');
const signIn = (accountKey: string) => (account.value = {phase: 'signed-in', accountKey} as typeof account.value);
const pause = () => new Promise(done => setTimeout(done));

type Asked = {action: string; data: {id: string; text: string; clip?: string; requestKey: string}};

/// A service that has one conversation. It refuses with a sentence, loses so many answers, and never answers what is
/// sent to somebody.
function service() {
    const mira: Conversation = {id: 'mira', title: 'Mira', unread: 0, posts: []};
    const sent: string[] = [], done = new Set<string>(), now = {refuse: '', lose: 0, hang: ''};
    const answer = ({action, data}: Asked): [number, unknown] => {
        if (action === 'lookup') return [200, {people: []}];
        if (action === 'remove-clip') mira.posts.forEach(({clip}) => clip?.id === data.clip && (clip!.state = 'gone'));
        if (action !== 'send') return [200, {thread: structuredClone(mira)}];
        sent.push(data.requestKey);
        if (now.refuse) return [400, JSON.stringify({message: now.refuse, code: 'blocked', status: 403})];
        const clip = data.clip ? {id: data.clip, title: 'Out at sea', state: 'ready' as const} : null;
        if (!done.has(data.requestKey)) mira.posts.push({author: 'me', at: 0, text: data.text, clip});
        done.add(data.requestKey);
        if (now.lose && now.lose--) return [400, 'No answer came.'];
        return [200, {thread: structuredClone(mira)}];
    };
    const fetch = async (_: string, {body}: {body: string}) => {
        const asked = JSON.parse(body);
        if (asked.action === 'send' && asked.data.id === now.hang) await new Promise(() => {});
        const [status, told] = answer(asked);
        return new Response(JSON.stringify(told), {status});
    };
    Object.assign(globalThis, {fetch});
    signIn('robin');
    return {sent, now};
}

const texts = (posts: Post[] = []) => posts.map(({text}) => text);

/// What is written and not sent, then what was sent and has not arrived.
const unsent = (to: string) => [letterTo(to).draft, ...letterTo(to).outgoing.map(({text}) => text)];

test('a message that was refused waits apart from what is written since, and arrives once', async () => {
    const {sent, now} = service();
    write('mira', ' hello ');
    now.refuse = 'Nobody answers.';
    const first = send('mira');
    open('ada');
    write('ada', 'wait');
    write('mira', 'one');
    await first;
    deepEqual([unsent('mira'), unsent('ada')], [['one', 'hello'], ['wait']]);
    equal(letterTo('mira').outgoing[0].refusal, 'Nobody answers.');

    now.refuse = '';
    await sendAgain('mira', letterTo('mira').outgoing[0]);
    equal(sent[0], sent[1]);
    void send('mira');
    write('mira', 'two');
    await send('mira');
    deepEqual(texts(conversationOf.value.get('mira')?.posts), ['hello', 'one', 'two']);
    equal(new Set(sent).size, 3);
    deepEqual([unsent('mira'), unsent('ada'), [...locks.keys()]], [[''], ['wait'], ['not sent: chat']]);
    write('ada', '');
    await pause();
    equal(locks.size, 0);
});

test('a message whose answer is lost is tried again for a minute, and then left to the player', async () => {
    const {sent, now} = service(), {setTimeout} = globalThis, {now: clock} = Date;
    let later = 0;
    Date.now = () => clock() + later;
    Object.assign(globalThis, {setTimeout: (act: () => void, wait = 0) => setTimeout(act, void (later += wait))});
    now.lose = 2;
    write('mira', 'hello');
    await send('mira');
    deepEqual([sent.length, unsent('mira'), texts(conversationOf.value.get('mira')?.posts)], [3, [''], ['hello']]);

    now.lose = Infinity;
    write('mira', 'Are you still up?');
    await send('mira');
    const [{refusal}] = letterTo('mira').outgoing, tries = sent.length;
    deepEqual([refusal, later > 50_000, later < 80_000], ['No answer came.', true, true]);
    sendRest();
    await pause();
    equal(sent.length, tries);
    now.lose = 0;
    await sendAgain('mira', letterTo('mira').outgoing[0]);
    deepEqual(texts(conversationOf.value.get('mira')?.posts), ['hello', 'Are you still up?']);
    Object.assign(globalThis, {setTimeout});
    Date.now = clock;
});

test('what waited when its window ended does not go out hours later, nor without what stands before it', async () => {
    const {sent} = service(), first = {text: 'Are you coming?', requestKey: 'a', doubt: 'No answer came.'};
    const second = {text: 'Bring the cake.', requestKey: 'b'}, hour = 3_600_000;
    const keep = (...ages: number[]) => {
        [first, second].forEach((message, at) => localStorage.setItem(`chat robin mira ${message.requestKey}`,
            JSON.stringify({draft: '', outgoing: [{...message, at: Date.now() - ages[at]}]})));
        signIn('nobody');
        signIn('robin');
        sendRest();
    };
    for (const ages of [[hour + 9000, hour], [65_000, 50_000], [-hour, -hour - 9000]]) {    // the clock was set back
        keep(...ages);
        await soon(() => letterTo('mira').outgoing.every(({refusal}) => refusal));
        const reasons = letterTo('mira').outgoing.map(({refusal}) => refusal);
        deepEqual([sent, reasons], [[], ['No answer came.', 'This is still waiting to be sent.']]);
    }
    write('mira', 'Never mind.');
    await send('mira');
    deepEqual([sent.length, letterTo('mira').outgoing.length], [1, 2]);
    keep(9000, 1000);
    await soon(() => !letterTo('mira').outgoing.length);
    deepEqual([sent.slice(1), unsent('mira')], [['a', 'b'], ['']]);
});

test('what a closed window has left unsent arrives before what is written since', async () => {
    service();
    const left = {text: 'Are you coming?', requestKey: 'a', at: Date.now() - 9000};
    localStorage.setItem('chat robin mira a', JSON.stringify({draft: '', outgoing: [left]}));
    signIn('nobody');
    signIn('robin');
    write('mira', 'Bring the cake.');
    await send('mira');
    deepEqual(texts(conversationOf.value.get('mira')?.posts), ['Are you coming?', 'Bring the cake.']);
    sendRest();
});

test('what waits for its turn while the computer sleeps is left to the player', async () => {
    const {sent, now} = service(), {now: clock} = Date;
    now.lose = 1;
    const all = ['Are you coming?', 'Bring the cake.'].map(text => {
        write('mira', text);
        return send('mira');
    });
    await soon(() => !!letterTo('mira').outgoing[0].doubt);
    Date.now = () => clock() + 8 * 3_600_000;
    await Promise.all(all);
    Date.now = clock;
    const left = letterTo('mira').outgoing;
    deepEqual([sent.length, left.map(({refusal}) => !!refusal)], [1, [true, true]]);
    left.forEach(({requestKey}) => drop('mira', requestKey));
});

test('“Send again” tries each message, also when the one before it took its time', async () => {
    const {sent, now} = service(), {setTimeout} = globalThis, {now: clock} = Date, {fetch} = globalThis;
    let later = 0;
    Date.now = () => clock() + later;
    const slow: typeof fetch = (...asked) => {
        later += 31_000;
        return fetch(...asked);
    };
    Object.assign(globalThis, {fetch: slow, setTimeout: (act: () => void) => setTimeout(act)});
    now.lose = Infinity;
    for (const text of ['Are you coming?', 'Bring the cake.']) {
        write('mira', text);
        await send('mira');
    }
    Object.assign(now, {lose: 1});
    sent.length = 0;
    await Promise.all(letterTo('mira').outgoing.map(message => sendAgain('mira', message)));
    deepEqual([sent.length, letterTo('mira').outgoing], [3, []]);
    Object.assign(globalThis, {setTimeout});
    Date.now = clock;
});

test('a film goes to a friend beside what is being written, once, and can be taken back', async () => {
    const {sent, now} = service(), film = {id: 'sea', title: 'Out at sea', state: 'ready'} as const;
    write('mira', 'Look at');
    now.refuse = 'Not now.';
    await sendClip('mira', film);
    now.refuse = '';
    deepEqual([letterTo('mira').draft, letterTo('mira').outgoing[0].clip], ['Look at', film]);
    await sendAgain('mira', letterTo('mira').outgoing[0]);
    equal(sent[0], sent[1]);
    const clipNow = () => conversationOf.value.get('mira')!.posts[0].clip!;
    deepEqual([clipNow(), letterTo('mira').outgoing], [film, []]);
    await takeBack('mira', clipNow());
    equal(clipNow().state, 'gone');
    write('mira', '');
});

test('what is written stays for its player, also what an earlier version had on its way', async () => {
    const {sent} = service();
    write('mira', 'half a sen');
    const left = {draft: 'and', outgoing: [{text: 'first', requestKey: 'a'}, {text: 'second', requestKey: 'b'}]};
    localStorage.setItem('chat robin ada', JSON.stringify(left));
    signIn('mira');
    sendRest();
    deepEqual([unsent('mira'), unsent('ada')], [[''], ['']]);
    signIn('robin');
    deepEqual([unsent('mira'), unsent('ada')], [['half a sen'], ['and', 'first', 'second']]);
    sendRest();
    sendRest();
    await soon(() => letterTo('ada').outgoing.every(({refusal}) => refusal));
    equal(sent.length, 0);
    for (const message of letterTo('ada').outgoing) await sendAgain('ada', message);
    deepEqual([sent, unsent('ada')], [['a', 'b'], ['and']]);
});

test('what one window is sending is not sent by another, which has it too', async () => {
    const {sent} = service(), other = await import('../src/chat/talk?of another window' as string);
    write('mira', 'once');
    const isSent = send('mira');
    signIn('nobody');
    signIn('robin');                                          // both windows read what waits
    equal(other.letterTo('mira').outgoing.length, 1);
    other.sendRest();
    await isSent;
    await pause();
    equal(sent.length, 1);
});

test('two windows that write to the same friend write over nothing of each other', async () => {
    const {sent} = service(), other = await import('../src/chat/talk?of a third window' as string);
    other.write('mira', 'from there');
    const isSent = other.send('mira');
    write('mira', 'from he');
    await isSent;
    signIn('nobody');
    signIn('robin');
    deepEqual([sent.length, unsent('mira')], [1, ['from he']]);
    write('mira', '');
});

test('a store that is full, or damaged, keeps nobody from writing', async () => {
    const {sent} = service(), {setItem} = localStorage;
    localStorage.setItem('chat robin ada', '{"draft": "hal');
    localStorage.setItem = () => {
        throw new Error('The quota has been exceeded.');
    };
    signIn('nobody');
    signIn('robin');
    write('mira', 'first');
    write('ada', 'second');
    signIn('nobody');
    signIn('robin');
    deepEqual([unsent('mira'), unsent('ada')], [['first'], ['second']]);
    await send('mira');
    write('ada', '');
    localStorage.setItem = setItem;
    deepEqual([sent.length, unsent('mira'), unsent('ada')], [1, [''], ['']]);
});

test('a look at all friends that began before a request was answered does not bring it back', async () => {
    service();
    const {fetch} = globalThis as unknown as {fetch: (address: string, asked: {body: string}) => Promise<Response>};
    const mira = {handle: 'mira', name: 'Mira', relation: 'incoming'}, snapshots: (() => void)[] = [];
    const slow = async (address: string, asked: {body: string}) => {
        const {action} = JSON.parse(asked.body);
        if (action === 'accept') mira.relation = 'friend';
        if (action !== 'snapshot') return fetch(address, asked);
        const answer = JSON.stringify(address.endsWith('friend_request') ? {people: [mira]} : {threads: []});
        await new Promise<void>(done => snapshots.push(done));
        return new Response(answer);
    };
    Object.assign(globalThis, {fetch: slow});
    const known = () => people.value?.map(one => one.relation);
    const before = lookAtAll(), accepted = change('accept', 'mira');
    await pause();
    snapshots.splice(2).forEach(answer => answer());
    await accepted;
    deepEqual(known(), ['friend']);
    snapshots.forEach(answer => answer());
    await before;
    deepEqual(known(), ['friend']);
});

test('whoever quits is asked about a message whose window was closed once another goes on with it', async () => {
    service().now.hang = 'eve';
    const outgoing = [{text: 'Are you coming?', requestKey: 'a', at: Date.now()}];
    localStorage.setItem('chat robin eve a', JSON.stringify({draft: '', outgoing}));
    signIn('nobody');
    signIn('robin');
    await pause();
    equal(locks.has('not sent: chat'), false);
    sendRest();
    await soon(() => locks.has('not sent: chat'));
    equal(locks.has('not sent: chat'), true);
});

test('a message that hangs holds up no other conversation', async () => {
    const {now} = service();
    now.hang = 'ada';
    for (const to of ['ada', 'mira']) write(to, 'quick');
    void send('ada');
    await send('mira');
    deepEqual([unsent('ada'), unsent('mira')], [['', 'quick'], ['']]);
});
