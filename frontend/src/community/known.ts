// What the service has told of the community, kept outside its pages: whoever comes back to one finds it at once as it
// was, and what is new comes in behind.
import {computed, effect} from '@preact/signals';
import type {Refusal} from '../core/api';
import {briefly} from '../core/briefly';
import {keepEqual} from '../core/equal';
import {page} from '../core/route';
import {ownedByPlayer, player} from '../core/state';
import {areas, discussions, type Area, type Verb} from './areas';
import {askChange, askItem, askList, isGone, type Item, type Listed} from './items';
import {lookAtUnread} from './unread';

/// Which list: all of an area, or what is about a game or holds certain words.
export interface Question {
    area: Area;
    game: string;
    words: string;
}

const lists = ownedByPlayer<Record<string, Listed>>({});
/// By the address that the player opened: a group is found by its events too.
const opened = ownedByPlayer<Record<string, Item>>({});

const nameOfList = ({area, game, words}: Question) => `${area.name} ${game} ${words}`;
const nameOf = (area: Area, id: string) => `${area.name} ${id}`;

/// An earlier text of a guide. It stays as it was, and is not taken for the newest.
const isEdition = (id: string) => id.includes('&edition=');

const isOf = ({name}: Area) => ([place]: [string, unknown]) => place.startsWith(`${name} `);
const allOf = <Known>(area: Area, known: Record<string, Known>) =>
    Object.entries(known).filter(isOf(area)).filter(([name]) => !isEdition(name)).map(([, one]) => one);

export const listOf = (question: Question): Listed | undefined => lists.value[nameOfList(question)];

/// The service has told all of it. A row of a list tells enough to begin with.
export const isWhole = (area: Area, id: string) => nameOf(area, id) in opened.value;
export const itemOf = (area: Area, id: string): Item | undefined => opened.value[nameOf(area, id)]
    ?? [...allOf(area, opened.value), ...allOf(area, lists.value).flatMap(({items}) => items)]
        .find(one => one.id === id);

/// The area whose list the address names.
export const areaShown = computed(() =>
    areas.find(({list}) => list === page.value) ?? (page.value === '/community' ? discussions : undefined));
/// What the player looks for in each list, by its address.
export const searched = ownedByPlayer<Record<string, string>>({});

/// Raised by whatever changes them here: an answer that was asked for before tells less than is known, or was
/// for another player.
let changes = 0;
effect(() => {
    void player.value;
    ++changes;
});

async function askNewest<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
    const before = changes, answer = await ask();
    return before === changes ? answer : askNewest(ask);
}

function keepList(question: Question, now: Listed) {
    const name = nameOfList(question);
    lists.value = {...lists.value, [name]: keepEqual(lists.value[name], now)};
}

const without = (items: Item[], others: Item[]) => {
    const ids = new Set(others.map(({id}) => id));
    return items.filter(({id}) => !ids.has(id));
};

const fieldsOf = ({area, game, words}: Question) =>
    ({...game && area.gameField && {[area.gameField]: game}, ...words && {q: words}});

/// Asks for the newest. Whatever the player has scrolled to already stays behind them.
export async function lookAtList(question: Question) {
    const newest = await askNewest(() => askList(question.area, fieldsOf(question)));
    const known = listOf(question), rest = known ? without(known.items, newest.items) : [];
    const isLonger = newest.more && known && known.items.length > newest.items.length;
    keepList(question, isLonger ? {items: [...newest.items, ...rest], more: known.more} : newest);
}

export async function lookFurther(question: Question) {
    const known = listOf(question);
    if (!known?.more) return;
    const next = await askList(question.area, {...fieldsOf(question), ...known.more});
    const now = listOf(question);
    if (now?.more === known.more)
        keepList(question, {items: [...now.items, ...without(next.items, now.items)], more: next.more});
}

/// In every place where it stands; without `now` it is gone. Lists keep the line that they have of a longer text.
function learn(area: Area, id: string, now: Item | null) {
    if (now && isEdition(id)) return void (opened.value = {...opened.value, [nameOf(area, id)]: now});
    const isIt = (one: Item) => one.id === id || one.id === now?.id;
    const all = {...lists.value}, pages = {...opened.value};
    const latest = (one: Item) => (!isIt(one) ? one : now ? {...now, about: now.about ?? one.about} : []);
    for (const [name, list] of Object.entries(all).filter(isOf(area)))
        all[name] = {...list, items: list.items.flatMap(latest)};
    const shown = Object.entries(pages).filter(isOf(area)).filter(([, one]) => isIt(one)).map(([name]) => name);
    for (const name of [...shown, nameOf(area, id)]) {
        const known = pages[name];
        if (!now) delete pages[name];
        else pages[name] = isEdition(name) ? {...now, title: known.title, about: known.about, text: known.text} : now;
    }
    lists.value = all;
    opened.value = pages;
}

/// Answers how much of it was new to the player, who reads it now.
export async function lookAtItem(area: Area, id: string): Promise<number> {
    try {
        const {unread, ...now} = await askNewest(() => askItem(area, id));
        learn(area, id, keepEqual(opened.value[nameOf(area, id)], {...now, unread: null}));
        if (unread) void lookAtUnread();
        return unread ?? 0;
    } catch (refusal) {
        if (isGone(refusal as Refusal)) learn(area, id, null);
        throw refusal;
    }
}

/// Looks how one stands by now, as far as a slow service tells.
export const lookBriefly = (area: Area, id: string) => briefly(lookAtItem(area, id).catch(() => {}));

/// Changes one, or adds another. After a refusal it may be other than it shows, so that is looked at first. `settle`
/// does what a page has to see together with it.
export async function change(
    area: Area, verb: Verb, data: {id?: string; [field: string]: unknown}, settle = () => {},
) {
    const {id} = data;
    try {
        const now = await askChange(area, verb, data);
        ++changes;
        if (id ?? now) learn(area, id ?? now!.id, now);
        settle();
        return now;
    } catch (refusal) {
        if (id) await lookBriefly(area, id);
        throw refusal;
    }
}
