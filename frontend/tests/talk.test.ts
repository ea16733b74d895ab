import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import type {Conversation, Post} from '../src/chat/answers';
import {conversationOf, drafts, failed, open, send, write} from '../src/chat/talk';

type Asked = {action: string; data: {id: string; text: string; requestKey: string}};

/// A service that has one conversation; `refuse` is its next answer to what is sent.
function service() {
    const mira: Conversation = {id: 'mira', title: 'Mira', unread: 0, posts: []}, sent: string[] = [], now = {refuse: ''};
    const answer = ({action, data}: Asked): [number, unknown] => {
        if (action === 'lookup') return [200, {people: []}];
        if (action !== 'send') return [200, {thread: structuredClone(mira)}];
        sent.push(data.requestKey);
        if (now.refuse) return [400, now.refuse];
        mira.posts.push({author: 'me', at: 0, text: data.text});
        return [200, {thread: structuredClone(mira)}];
    };
    const fetch = async (_: string, {body}: {body: string}) => {
        const [status, told] = answer(JSON.parse(body));
        return new Response(JSON.stringify(told), {status});
    };
    Object.assign(globalThis, {window: {}, document: {hasFocus: () => true}, fetch});
    return {sent, now};
}

const texts = (posts: Post[] = []) => posts.map(({text}) => text);

test('a text that could not be sent is there again, before what was written since, and arrives once', async () => {
    const {sent, now} = service();
    write('mira', ' hello ');
    now.refuse = 'Nobody answers.';
    const first = send('mira');
    equal(drafts.value.mira, '');
    open('ada');
    write('ada', 'wait');
    await first;
    deepEqual(drafts.value, {mira: 'hello', ada: 'wait'});
    equal(failed.value.mira.reason, 'Nobody answers.');

    now.refuse = '';
    await send('mira');
    equal(sent[0], sent[1]);
    deepEqual(failed.value, {});
    deepEqual(drafts.value, {mira: '', ada: 'wait'});

    write('mira', 'one');
    void send('mira');
    write('mira', 'two');
    await send('mira');
    deepEqual(texts(conversationOf.value.get('mira')?.posts), ['hello', 'one', 'two']);
    equal(new Set(sent).size, 3);
});
