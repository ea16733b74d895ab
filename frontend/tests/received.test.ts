import {deepEqual, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import {askConversations} from '../src/chat/answers';
import {invoke} from '../src/core/api';
import {calendarDay, list, record, text, wholeList} from '../src/core/received';
import {askChart} from '../src/library/charts';
import {loadTags, tags} from '../src/library/discovery';

const answering = (answer: unknown) => Object.assign(globalThis, {
    window: {}, fetch: async () => new Response(JSON.stringify(answer)),
});
const refusal = {message: 'The community service returned an unexpected response.'};

test('an answer without what was asked for is refused, and what was known stays', async () => {
    const cosy = {name: 'Cosy', projects: ['paper-boats']};
    answering({tags: ['x', null, {name: 'Odd'}, {...cosy, projects: ['paper-boats', 7]}]});
    await loadTags();
    for (const odd of [null, 7, 'x', [], {}, {tags: null}, {tags: {length: 1}}]) {
        answering(odd);
        await rejects(loadTags, refusal);
        await rejects(askConversations, refusal);
    }
    deepEqual(tags.value, [cosy]);
});

test('one message that cannot be shown does not take the others away', async () => {
    const hello = {author: 'mira', text: 'Hello', at: 1, clip: null}, mira = {id: 'mira', title: 'Mira', unread: 0};
    const odd = [{...hello, at: 1e300}, {...hello, at: '1'}, {...hello, text: null}, {at: 1}, 'x'];
    answering({threads: [{...mira, posts: [odd[0], {...hello, clip: {id: '../x'}}, ...odd]}, {...mira, posts: null}]});
    deepEqual(await askConversations(), [{...mira, posts: [hello]}]);
});

test('of a chart only what the page shows has to be as expected', async () => {
    const boats = {id: 'paper-boats', title: 'Paper Boats', url: '/p', thumbnail: '/p.webp'};
    const row = {project: {...boats, repo: false}, releases: []}, day = '2026-03-02';
    const chart = {available: true, snapshot: {id: 'a', day}, document: {rows: [row, 7]}};
    const ask = () => askChart({kind: 'interest', period: '7d'}, '');
    answering(chart);
    deepEqual((await ask())?.document.rows, [{...row, project: {...boats, repo: null}}]);
    for (const available of ['yes', false, undefined]) {
        answering({...chart, available});
        deepEqual(await ask(), null);
    }
    answering({available: true});
    await rejects(ask, refusal);
});

test('days are those that a calendar has, and some lists count only as a whole', () => {
    const days = [{day: '2026-12-31'}, {day: '2026-13-01'}, {day: 'x'}, {day: 20261231}, {}];
    deepEqual(list(record({day: calendarDay}))(days), days.slice(0, 1));
    deepEqual([['a', 'b'], ['a', 7], 'ab', null].map(wholeList(text)), [['a', 'b'], undefined, undefined, undefined]);
});

test('a refusal names the file that the core means', async () => {
    const refuse = (file: string) => Object.assign(globalThis, {
        fetch: async () => new Response('"Damaged."', {status: 400, headers: {
            'x-tolvu-code': file && 'file', 'x-tolvu-about': encodeURIComponent(file)}}),
    });
    refuse('Dätá/one.txt');
    await rejects(() => invoke('game_work'), {message: 'Damaged. (Dätá/\u200e\u200bone.txt)'});
    refuse('');
    await rejects(() => invoke('game_work'), {message: 'Damaged.'});
});
