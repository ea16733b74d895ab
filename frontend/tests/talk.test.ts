import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import type {Conversation, Post} from '../src/chat/answers';
import {
    change, conversationOf, drafts, lookAtAll, open, outgoing, people, send, sendAgain, unreached, write,
} from '../src/chat/talk';

type Asked = {action: string; data: {id: string; text: string; requestKey: string}};

/// A service that has one conversation. It refuses with a sentence, and never answers what is sent to somebody.
function service() {
    const mira: Conversation = {id: 'mira', title: 'Mira', unread: 0, posts: []};
    const sent: string[] = [], now = {refuse: '', hang: ''};
    const answer = ({action, data}: Asked): [number, unknown] => {
        if (action === 'lookup') return [200, {people: []}];
        if (action !== 'send') return [200, {thread: structuredClone(mira)}];
        sent.push(data.requestKey);
        if (now.refuse) return [400, now.refuse];
        mira.posts.push({author: 'me', at: 0, text: data.text});
        return [200, {thread: structuredClone(mira)}];
    };
    const fetch = async (_: string, {body}: {body: string}) => {
        const asked = JSON.parse(body);
        if (asked.action === 'send' && asked.data.id === now.hang) await new Promise(() => {});
        const [status, told] = answer(asked);
        return new Response(JSON.stringify(told), {status});
    };
    Object.assign(globalThis, {window: {}, document: {hasFocus: () => true}, fetch});
    return {sent, now};
}

const texts = (posts: Post[] = []) => posts.map(({text}) => text);

/// Of whatever is not sent: the text, and the reason when it was refused.
const waiting = () => outgoing.value.map(({text, refusal}) => [text, refusal]);

test('a message that was refused waits apart from what is written since, and arrives once', async () => {
    const {sent, now} = service();
    write('mira', ' hello ');
    now.refuse = 'Nobody answers.';
    const first = send('mira');
    equal(drafts.value.mira, '');
    equal(unreached.value, 'mira');
    open('ada');
    write('ada', 'wait');
    write('mira', 'one');
    await first;
    deepEqual(drafts.value, {mira: 'one', ada: 'wait'});
    deepEqual(waiting(), [['hello', 'Nobody answers.']]);

    now.refuse = '';
    await sendAgain(outgoing.value[0]);
    equal(sent[0], sent[1]);
    void send('mira');
    write('mira', 'two');
    await send('mira');
    deepEqual(texts(conversationOf.value.get('mira')?.posts), ['hello', 'one', 'two']);
    equal(new Set(sent).size, 3);

    deepEqual(waiting(), []);
    equal(unreached.value, 'ada');
    write('ada', ' ');
    equal(unreached.value, undefined);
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
    const pause = () => new Promise(done => setTimeout(done)), known = () => people.value?.map(one => one.relation);
    const before = lookAtAll(), accepted = change('accept', 'mira');
    await pause();
    snapshots.splice(2).forEach(answer => answer());
    await accepted;
    deepEqual(known(), ['friend']);
    snapshots.forEach(answer => answer());
    await before;
    deepEqual(known(), ['friend']);
});

test('a message that hangs holds up no other conversation', async () => {
    const {now} = service();
    now.hang = 'ada';
    for (const to of ['ada', 'mira']) write(to, 'quick');
    void send('ada');
    await send('mira');
    deepEqual(outgoing.value.map(({to}) => to), ['ada']);
});
