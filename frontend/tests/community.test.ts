import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import {localStorage} from './local-storage';

type Told = {id: string; title: string; text?: string; revision?: number; draft?: boolean};
type Data = Record<string, string | number>;

/// A service of a hundred discussions, of which it tells three at a time, newest first. It does nothing twice that has
/// the same key, and its answers may be lost on the way.
const service = {
    all: [] as Told[], done: new Map<unknown, Told>(), loses: false, refuses: '', asked: [] as string[],
    meanwhile() {},
    list({after}: Data) {
        const from = this.all.findIndex(({id}) => id === after) + 1, items = this.all.slice(from, from + 3);
        return {items, more: from + 3 < this.all.length ? {after: items.at(-1)!.id} : undefined};
    },
    write(action: string, {requestKey, id, title, text}: Data) {
        const known = this.done.get(requestKey) ?? this.all.find(one => one.id === id);
        const item = known ?? {id: `new-${this.all.length}`, title: '', revision: 0};
        if (!known) this.all.unshift(item);
        if (!this.done.has(requestKey))
            Object.assign(item,
                {title: title ?? item.title, text, draft: action === 'save', revision: item.revision! + 1});
        this.done.set(requestKey, item);
        return {item};
    },
    answer(action: string, data: Data): unknown {
        this.asked.push(action);
        if (action === 'snapshot') return this.list(data);
        if (action === 'thread' || action === 'detail') return {item: this.all.find(({id}) => id === data.id)};
        return this.write(action, data);
    },
};

const fetch = async (_: string, {body}: {body: string}) => {
    service.meanwhile();
    const {action, data} = JSON.parse(body), refuse = (text: string) => Response.json(text, {status: 400});
    if (service.refuses) return refuse(service.refuses);
    const known = service.all.find(one => one?.id === data.id)?.revision ?? 0;
    if (data.revision < known && !service.done.has(data.requestKey)) return refuse('This was changed elsewhere.');
    const answer = Response.json(structuredClone(service.answer(action, data)));
    return service.loses && data.requestKey ? refuse('The service does not answer.') : answer;
};

Object.assign(globalThis, {
    window: {}, location: {hash: ''}, addEventListener() {}, fetch, localStorage,
    document: {hidden: true, addEventListener() {}, documentElement: {classList: {toggle() {}}}},
});
Object.defineProperty(globalThis, 'navigator', {value: {locks: {request: async () => {}}}});

const {account} = await import('../src/core/state');
const {areaNamed, discussions} = await import('../src/community/areas');
const {listOf, lookAtItem, lookAtList, lookFurther} = await import('../src/community/known');
const {create, leaveDraft, placeOf, saveDraft, send, write, writtenAt} = await import('../src/community/written');
const signIn = (accountKey: string) => (account.value = {phase: 'signed-in', accountKey} as typeof account.value);

const numbered = (...numbers: number[]): Told[] => numbers.map(at => ({id: `item-${at}`, title: `Number ${at}`}));

function begin() {
    const all = numbered(8, 7, 6, 5, 4, 3, 2, 1);
    Object.assign(service, {all, done: new Map(), loses: false, refuses: '', asked: [], meanwhile() {}});
    signIn('nobody yet');
    signIn('robin');
}

test('a list that stands takes in what is new before what the player knows, and holds nothing twice', async () => {
    begin();
    const question = {area: discussions, game: '', words: ''};
    const shown = () => listOf(question)?.items.map(({id}) => Number(id.slice(5)));
    await lookAtList(question);
    await lookFurther(question);
    deepEqual(shown(), [8, 7, 6, 5, 4, 3]);
    service.all.unshift(...numbered(9));
    await lookAtList(question);
    deepEqual(shown(), [9, 8, 7, 6, 5, 4, 3]);
    await lookFurther(question);
    await lookFurther(question);
    deepEqual(shown(), [9, 8, 7, 6, 5, 4, 3, 2, 1]);
    signIn('mira');
    equal(shown(), undefined);
});

test('nonsense in a list is left out, and an answer without one is refused', async () => {
    begin();
    const question = {area: discussions, game: '', words: ''};
    const fine = {id: 'fine', title: 'Fine', at: 'yesterday'};
    const odd = [null, 7, {id: 'a/b', title: 'Elsewhere'}, {id: 'no-title'}, fine];
    service.all = odd as never;
    service.list = () => ({items: odd as never, more: 'more' as never});
    await lookAtList(question);
    deepEqual(listOf(question)!.items.map(({id, at}) => [id, at]), [['fine', null]]);
    service.list = () => ({}) as never;
    await rejects(() => lookAtList(question), /unexpected response/);
    equal(listOf(question)!.items.length, 1);
});

test('what is refused stays as it was written, and what is sent again after a lost answer is there once', async () => {
    begin();
    write('new', {title: 'Trains', text: 'Which?'});
    service.refuses = 'Not now.';
    await rejects(() => create(discussions, 'new'), /Not now/);
    service.refuses = '';
    service.loses = true;
    await rejects(() => create(discussions, 'new'), /does not answer/);
    write('new', {text: 'Which ones?'});
    await rejects(() => create(discussions, 'new'), /does not answer/);
    service.loses = false;
    signIn('mira');
    equal(writtenAt('new'), undefined);
    signIn('robin');                                          // as a page does that begins anew
    const {text} = await create(discussions, 'new');
    deepEqual([text, service.all.length, writtenAt('new')], ['Which ones?', 9, undefined]);

    write('answer', {text: 'All'});
    const sent = send(discussions, 'say', 'answer', {id: 'item-8'});
    write('answer', {text: 'All of them'});
    await sent;
    equal(writtenAt('answer')?.fields.text, 'All of them');
});

test('a guide is one draft, however often it is saved, until it is published', async () => {
    begin();
    const guides = areaNamed('guides')!, drafts = () => service.all.filter(({draft}) => draft).map(({text}) => text);
    write('new', {title: 'Roads', text: 'One'});
    service.loses = true;
    await rejects(() => saveDraft(guides, 'new'), /does not answer/);
    write('new', {text: 'One, two'});
    service.loses = false;
    await saveDraft(guides, 'new');
    equal(writtenAt('new')!.isSaved, false);                  // it is the first text that has arrived
    await saveDraft(guides, 'new');
    await saveDraft(guides, 'new');
    deepEqual([drafts(), writtenAt('new')!.isSaved], [['One, two'], true]);
    deepEqual(service.asked.filter(action => action === 'save').length, 3);
    write('new', {text: 'One, two, three'});
    signIn('mira');
    signIn('robin');
    await saveDraft(guides, 'new');
    const {text} = await create(guides, 'new');
    deepEqual([text, drafts(), service.all.length], ['One, two, three', [], 9]);
});

test('a draft that was opened again is published as it was saved last', async () => {
    begin();
    const guides = areaNamed('guides')!, draft: Told = {id: 'draft', title: 'Roads', draft: true, revision: 1};
    service.all.push(draft);
    write('change', {title: 'Roads', text: 'One'});
    await saveDraft(guides, 'change', draft.id);
    await send(guides, 'change', 'change', {id: draft.id});
    deepEqual([draft.text, draft.draft], ['One', false]);
});

test('a draft is never saved over what was written elsewhere since, but over what an answer was lost of', async () => {
    begin();
    const guides = areaNamed('guides')!, save = () => saveDraft(guides, 'new');
    write('new', {title: 'Roads', text: 'One'});
    await save();
    const [draft] = service.all;
    write('new', {text: 'One, two'});
    service.loses = true;
    await rejects(save, /does not answer/);
    service.loses = false;
    write('new', {text: 'One, two, three'});
    await save();
    await save();
    deepEqual([draft.text, writtenAt('new')?.isSaved], ['One, two, three', true]);

    Object.assign(draft, {text: 'Theirs', revision: draft.revision! + 1});
    write('new', {text: 'Mine'});
    await rejects(save, /changed elsewhere/);
    await lookAtItem(guides, draft.id);
    await rejects(save, /changed elsewhere/);
    equal(draft.text, 'Theirs');
    equal((await create(guides, 'new')).text, 'Mine');        // the player says so
});

test('what is written while a new guide is on its way stays', async () => {
    begin();
    const guides = areaNamed('guides')!;
    write('new', {title: 'Roads', text: 'One'});
    service.meanwhile = () => {
        write('new', {text: 'One, two'});
        service.meanwhile = () => {};
    };
    equal((await create(guides, 'new')).text, 'One');
    equal(writtenAt('new')?.fields.text, 'One, two');
});

test('the next new guide leaves the last draft in the list, and a text that is not saved where it is', async () => {
    begin();
    const guides = areaNamed('guides')!, place = placeOf(guides, 'new', 'write');
    write(place, {text: 'How to'});
    leaveDraft(guides);
    equal(writtenAt(place)?.fields.text, 'How to');
    await saveDraft(guides, place);
    leaveDraft(guides);
    equal(writtenAt(place), undefined);
});

test('a change undoes nothing that somebody else changed, unless the player was told', async () => {
    begin();
    const one: Told = {...service.all[0], text: 'Theirs', revision: 3};
    service.all[0] = one;
    write('change', {text: 'Mine'}, one.revision);
    one.revision = 4;
    await lookAtItem(discussions, one.id);
    const change = () => send(discussions, 'change', 'change', {id: one.id});
    await rejects(change, /changed elsewhere/);
    equal(one.text, 'Theirs');
    await change();
    deepEqual([one.text, writtenAt('change')], ['Mine', undefined]);
});

test('a question that was sent again with other words is there in both', async () => {
    begin();
    const help = areaNamed('support')!;
    write('question', {title: 'No sound', text: 'Since yesterday.'});
    service.loses = true;
    await rejects(() => create(help, 'question'), /does not answer/);
    await rejects(() => create(help, 'question'), /does not answer/);
    write('question', {text: 'Since yesterday, in all games.'});
    service.loses = false;
    await create(help, 'question');
    deepEqual(service.all.slice(0, 3).map(({text}) => text),
        ['Since yesterday, in all games.', 'Since yesterday.', undefined]);
});

test('texts that an earlier version of the launcher kept arrive, each for itself', async () => {
    for (const text of ['One', 'Two'])
        localStorage.setItem(`community robin ${text}`, JSON.stringify({fields: {text}, requestKey: text}));
    begin();
    for (const place of ['One', 'Two']) await create(discussions, place);
    deepEqual(service.all.slice(0, 2).map(({text}) => text), ['Two', 'One']);
});
