// What the player fills in for the community, from the first letter until it has arrived.
import {queue} from '../core/queue';
import {keepUnsent} from '../core/unsent';
import type {Area, Field, Verb} from './areas';
import type {Item} from './items';
import {change, isWhole, itemOf, lookAtItem} from './known';

export type Fields = Partial<Record<Field | 'reason', string>>;

interface Written {
    fields: Fields;
    /// They tell the service that another try is nothing new. What makes an item or saves it as a draft has one key
    /// until that is answered, so that nothing is there twice when an answer was lost and the text has changed since;
    /// else each text has its own. What earlier versions kept has only that.
    saveKey?: string;
    requestKey: string;
    /// Of what it changes, when the player began: what others changed since then is not undone unseen.
    revision?: number | null;
    /// The draft that it has become, and as which it was saved last: what was written on another computer since then
    /// is not saved over.
    id?: string;
    savedAs?: number | null;
    /// The service has it as it is.
    isSaved?: boolean;
}

/// A game or a day alone say nothing yet.
const hasText = ({projectId, when, ...texts}: Fields) => Object.values(texts).some(text => text.trim());
const waits = ({fields, isSaved}: Written) => !isSaved && hasText(fields);

const {all: written, put, forget} = keepUnsent('community', waits);
export {forget};
export const writtenAt = (place: string): Written | undefined => written.value[place];

export function write(place: string, fields: Fields, revision?: number | null) {
    const before = written.peek()[place], drawKey = () => crypto.randomUUID();
    put(place, {
        revision, ...before, fields: {...before?.fields, ...fields}, isSaved: false,
        saveKey: before?.saveKey ?? drawKey(), requestKey: drawKey(),
    });
}

/// Of what the player writes about one, or to it.
export const placeOf = (area: Area, id: string, verb: string) => `${area.name} ${id} ${verb}`;

/// What the player has written about one and not sent; "new" is the next one of theirs.
export const unsentAbout = ({name}: Area, id: string) => Object.entries(written.value)
    .find(([place, one]) => waits(one) && place.startsWith(`${name} ${id} `))?.[1].fields;

/// "Back" leads to what was begun as new, until the player begins another or opens the draft that it has become.
export function leaveDraft({name}: Area) {
    for (const [place, {isSaved}] of Object.entries(written.peek()))
        if (isSaved && place.startsWith(`${name} new `)) forget(place);
}

const numbers = ({when, ...others}: Fields) => ({...others, ...when && {when: Number(when)}});

const holds = (item: Item, {title, about, text}: Fields) => Object.entries({title, about, text})
    .every(([name, written = '']) => (item[name as 'text'] ?? '').trim() === written.trim());

/// What was written meanwhile stays.
function sent(place: string, {requestKey}: Written) {
    if (written.peek()[place]?.requestKey === requestKey) forget(place);
}

/// A draft changes by one request at a time, so that each knows of the one before it.
const inTurn = queue();

/// Sends it as a part of something, or as a change of that. Whoever is refused is told why: the next try counts for
/// what is there by then.
export function send(area: Area, verb: Verb, place: string, data: {id: string; [field: string]: unknown}) {
    const act = async () => {
        const one = written.peek()[place], begun = one.revision ?? itemOf(area, data.id)?.revision;
        const revision = verb === 'change' ? begun : undefined;
        try {
            await change(area, verb, {...data, ...numbers(one.fields), revision, requestKey: one.requestKey});
        } catch (refusal) {
            const now = written.peek()[place];
            if (now) put(place, {...now, revision: null});
            throw refusal;
        }
        sent(place, one);
    };
    return verb === 'change' ? inTurn(act) : act();
}

/// The draft has arrived as `item`; what is saved next is something new.
function keepAsDraft(place: string, {id, revision}: Item, isSaved: (now: Written) => boolean) {
    const now = written.peek()[place];
    if (now) put(place, {...now, id, savedAs: revision, saveKey: crypto.randomUUID(), isSaved: isSaved(now)});
}

/// A page that begins anew knows of no draft yet.
async function draftOf(area: Area, id: string): Promise<Item> {
    if (!isWhole(area, id)) await lookAtItem(area, id);
    return itemOf(area, id)!;
}

/// Keeps it where only the player sees it.
export const saveDraft = (area: Area, place: string, id?: string) => inTurn(async () => {
    const one = written.peek()[place];
    if (!one || one.isSaved || !hasText(one.fields)) return;
    const {fields, requestKey, saveKey = requestKey, savedAs} = one, draft = id ?? one.id;
    const revision = draft && (savedAs ?? (await draftOf(area, draft)).revision);
    const item = (await change(area, 'save', {...fields, id: draft, revision, requestKey: saveKey}))!;
    keepAsDraft(place, item, now => now.requestKey === requestKey && holds(item, fields));
});

/// Answers the new item. What came of an earlier try, whose answer was lost, is made what is written now; where nothing
/// can be changed, it is another one.
export const create = (area: Area, place: string): Promise<Item> => inTurn(async () => {
    const one = written.peek()[place], {fields, requestKey, saveKey = requestKey} = one, {verbs} = area;
    let item = one.id ? await draftOf(area, one.id)
        : await change(area, 'write', {...fields, requestKey: verbs.change ? saveKey : requestKey});
    if (verbs.save || verbs.change && !holds(item!, fields)) {
        const {id, revision} = item!;
        if (!one.id) keepAsDraft(place, item!, () => false);
        item = await change(area, 'change', {...fields, id, revision, requestKey});
    }
    sent(place, one);
    return item!;
});

/// With the draft that it has become, or that it was to change.
export const throwAway = (area: Area, place: string, draft?: string) => inTurn(async () => {
    const id = draft ?? written.peek()[place]?.id;
    if (id) await change(area, 'remove', {id});
    forget(place);
});
