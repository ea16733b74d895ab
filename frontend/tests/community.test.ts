import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import './page';
import {areaNamed, discussions} from '../src/community/areas';
import {change, itemOf, listOf, lookAtItem, lookAtList, lookFurther} from '../src/community/known';
import {account} from '../src/core/state';

type Told = {id: string; title: string};

/// A service of discussions, of which it tells three at a time, newest first.
const service = {
    all: [] as Told[],
    list({after}: {after?: string}) {
        const from = this.all.findIndex(({id}) => id === after) + 1, items = this.all.slice(from, from + 3);
        return {items, more: from + 3 < this.all.length ? {after: items.at(-1)!.id} : undefined};
    },
    /// What comes of anything else.
    answer: null as unknown,
};

const fetch = async (_: string, {body}: {body: string}) => {
    const {action, data} = JSON.parse(body);
    return Response.json(action === 'snapshot' ? service.list(data) : service.answer);
};

Object.assign(globalThis, {fetch});
const signIn = (accountKey: string) => (account.value = {phase: 'signed-in', accountKey} as typeof account.value);

const numbered = (...numbers: number[]): Told[] => numbers.map(at => ({id: `item-${at}`, title: `Number ${at}`}));

function begin() {
    service.all = numbered(8, 7, 6, 5, 4, 3, 2, 1);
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

test('only what the service calls gone is gone, and any other answer to a change is refused', async () => {
    begin();
    const question = {area: discussions, game: '', words: ''}, follow = {id: 'item-8', on: true};
    const isThere = () => listOf(question)!.items.some(({id}) => id === 'item-8');
    await lookAtList(question);
    for (const answer of [{ok: true}, {}, {item: 'item-8'}, {item: {id: 'item-8'}}, null]) {
        service.answer = answer;
        await rejects(() => change(discussions, 'keep', follow), /unexpected response/);
        equal(isThere(), true);
    }
    service.answer = {item: null};
    await change(discussions, 'remove', follow);
    equal(isThere(), false);
});

test('an edition of a guide is not taken for the newest, nor the newest for it', async () => {
    begin();
    const guides = areaNamed('guides')!, edition = 'id=item-8&edition=7';
    const told = () => ['item-8', edition].map(id => [itemOf(guides, id)?.text, itemOf(guides, id)?.count]);
    service.answer = {item: {id: 'item-8', title: 'Trains', text: 'Old', count: 1}};
    await lookAtItem(guides, edition);
    deepEqual(itemOf(guides, 'item-8'), undefined);
    service.answer = {item: {id: 'item-8', title: 'Trains', text: 'New', count: 1}};
    await lookAtItem(guides, 'item-8');
    deepEqual(told(), [['New', 1], ['Old', 1]]);
    service.answer = {item: {id: 'item-8', title: 'Trains', text: 'New', count: 2}};
    await change(guides, 'keep', {id: 'item-8', on: true});
    deepEqual(told(), [['New', 2], ['Old', 2]]);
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
