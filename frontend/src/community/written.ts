// What the player writes for the community, from the first letter until it has arrived. Each text has a place of its own
// on this computer:
//   what is new, and nobody has yet;
//   what the player makes of something that is there, a draft or what others see, on top of one of its revisions;
//   what nobody can change once it is sent, as an answer or an event.
// A try that is not answered stays with its text. It is made again under the same key, so nothing is there twice.
import {batch} from '@preact/signals';
import {Refusal} from '../core/api';
import {queue} from '../core/queue';
import {ownedByPlayer} from '../core/state';
import {keepUnsent} from '../core/unsent';
import {areaNamed, type Area, type Field, type Verb} from './areas';
import {isGone, isRefused, type Item} from './items';
import {change, isWhole, itemOf, lookAtItem} from './known';

export type Fields = Partial<Record<Field | 'reason', string>>;

interface Try {
    requestKey: string;
    /// As they were sent first.
    fields: Fields;
    /// No answer will come any more.
    isLost?: boolean;
}

interface Written {
    fields: Fields;
    tried?: Try;
    revision?: number | null;
    /// The draft has it all.
    isSaved?: boolean;
    /// For the first try, of a text that an earlier version kept.
    requestKey?: string;
}

/// A game or a day alone say nothing yet.
const hasText = ({projectId, when, ...texts}: Fields) => Object.values(texts).some(text => text.trim());
const waits = ({fields, tried, isSaved}: Written) => !isSaved && [fields, tried?.fields ?? {}].some(hasText);

/// Earlier versions gave each text its keys before it was sent, and kept with a new one the draft that it had become.
/// That may be published by now, or gone.
function revived(place: string, kept: Written & {saveKey?: string; id?: string; savedAs?: number}): Written | null {
    const {saveKey, id, savedAs, requestKey = saveKey, tried, ...text} = kept, [area, of] = place.split(' ');
    if (!requestKey) return {...text, tried: tried && {...tried, isLost: true}};
    if (id && text.isSaved) return null;
    if (of !== 'new') return {...text, requestKey, revision: savedAs ?? text.revision};
    const mayBeThere = !id && areaNamed(area)?.verbs.change;
    return mayBeThere ? {...text, tried: {requestKey: saveKey ?? requestKey, fields: {}}} : {...text, requestKey};
}

const {all: written, put, forget} = keepUnsent('community', waits, revived);
export {forget};
export const writtenAt = (place: string): Written | undefined => written.value[place];

export function write(place: string, fields: Fields, revision?: number | null) {
    const {requestKey: _, ...before}: Written = written.peek()[place] ?? {fields: {}, revision};
    put(place, {...before, fields: {...before.fields, ...fields}, isSaved: false});
}

/// Of what the player writes about one, or to it.
export const placeOf = (area: Area, id: string, verb: string) => `${area.name} ${id} ${verb}`;

/// Of a new text, or of what the player makes of one that is there.
export const placeOfText = (area: Area, id: string) => placeOf(area, id, id === 'new' ? 'write ' : 'change ');

const findUnsent = ({name}: Area, id: string) =>
    Object.entries(written.value).find(([place, one]) => waits(one) && place.startsWith(`${name} ${id} `));

/// What the player has written about one and not sent; "new" is the next one of theirs.
export function unsentAbout(area: Area, id: string): Fields | undefined {
    const [, one] = findUnsent(area, id) ?? [];
    return one && {...one.tried?.fields, ...one.fields};
}

// --- What can be changed: a new text, a draft, and what others see

/// What the last new one has become. The player goes on with that, also after "back", until they begin another.
const begun = ownedByPlayer<Record<string, string>>({});
export const idOf = ({name}: Area, id: string) => id === 'new' && begun.value[name] || id;
export const beginAnother = ({name}: Area) => void (begun.value = {...begun.peek(), [name]: ''});

export const textsOf = ({title, about, projectId, text}: Item): Fields =>
    ({title, name: title, about: about ?? '', projectId: projectId ?? '', text: text ?? ''});

/// It was changed since the player began, perhaps by themselves on another computer.
export function isOutdated(area: Area, id: string): boolean {
    const {revision, tried} = written.value[placeOfText(area, id)] ?? {}, now = itemOf(area, id)?.revision;
    return revision != null && now != null && now > revision + (tried ? 1 : 0);
}

/// The player has seen what others made of it.
export function keepMine(area: Area, id: string) {
    const place = placeOfText(area, id), {fields} = written.peek()[place]!;
    put(place, {fields, revision: itemOf(area, id)!.revision});
}

/// One request at a time, so that each knows of the one before it.
const inTurn = queue();

/// What an answer leaves to be sent: nothing, or what was written since its key was drawn. That goes on from there.
function settle(area: Area, id: string, {requestKey, fields}: Try, item: Item | null, revision?: number | null) {
    const place = placeOfText(area, id), to = item && id === 'new' ? placeOfText(area, item.id) : place;
    const now = written.peek()[place];
    if (now?.tried?.requestKey !== requestKey) return;        // the player threw it away, or has signed out
    const hasAll = now.fields === fields, other = to !== place && written.peek()[to], isTaken = !!other && waits(other);
    if (!item) return put(place, {fields: now.fields, revision: now.revision});
    if (isTaken && !hasAll) throw new Refusal('This has arrived, and you have changed it there. Send that first.');
    const goesOn = item.draft || !hasAll;
    batch(() => {
        forget(place);
        if (idOf(area, 'new') === id) begun.value = {...begun.peek(), [area.name]: goesOn ? item.id : ''};
        if (goesOn && !isTaken) put(to, {fields: now.fields, revision, isSaved: hasAll});
    });
}

async function submit(area: Area, verb: Verb, id: string): Promise<Item | null> {
    const isNew = id === 'new', place = placeOfText(area, id);
    if (!isNew && !isWhole(area, id)) await lookAtItem(area, id);
    const known = isNew ? undefined : itemOf(area, id)!, one = written.peek()[place]!, {fields} = one;
    const tried = one.tried ?? {requestKey: crypto.randomUUID(), fields}, revision = one.revision ?? known?.revision;
    const texts: Fields = {...known && textsOf(known), ...fields};
    put(place, {fields, revision, tried});
    try {
        const item = await change(area, verb, {
            ...Object.fromEntries(area.fields.map(field => [field, texts[field]])),
            ...known && {id, revision}, requestKey: tried.requestKey,
        });
        // Of an earlier try the service tells how things are now: others may have changed them since.
        const next = (revision ?? 0) + 1, isTheirs = one.tried && (item?.revision ?? 0) > next;
        settle(area, id, tried, item, isTheirs ? next : item?.revision);
        return item;
    } catch (refusal) {
        // Of a second try it tells nothing about the first. Where that was a change, the revision does.
        const now = written.peek()[place], isOver = isRefused(refusal as Refusal) && !(isNew && one.tried);
        if (isOver && now?.tried?.requestKey === tried.requestKey) put(place, {...now, tried: undefined});
        throw refusal;
    }
}

/// Keeps it where only the player sees it.
export const saveDraft = (area: Area, from: string) => inTurn(async () => {
    const id = idOf(area, from), one = written.peek()[placeOfText(area, id)];
    const isDraft = id === 'new' || itemOf(area, id)?.draft;
    if (isDraft && one && waits(one) && !isOutdated(area, id)) await submit(area, 'save', id);
});

/// Lets others see it as it is now. Answers its id, and whether the player has written on meanwhile.
export const publish = (area: Area, from: string) => inTurn(async () => {
    for (let id = idOf(area, from); ;) {
        const verb = id === 'new' ? 'write' : 'change', before = written.peek()[placeOfText(area, id)];
        if (!before) return {id, isUnsent: true};             // thrown away before its turn
        const item = await submit(area, verb, id);
        if (!item && !before.tried) throw new Refusal('This is not there any more.');
        if (!item) continue;                                  // what an earlier try had made was removed since
        ({id} = item);
        const rest = written.peek()[placeOfText(area, id)], isUnsent = !!rest && waits(rest);
        const isOut = verb === 'change' || !area.verbs.save;
        if (isOut && !(isUnsent && rest.fields === before.fields)) return {id, isUnsent};
    }
});

/// Takes the text away, and the draft that it has become. What others see by now stays, and so does what was written
/// elsewhere and does not show here yet.
export function throwAway(area: Area, from: string): Promise<void> {
    const shown = itemOf(area, idOf(area, from))?.revision;
    return inTurn(async () => {
        const id = idOf(area, from), place = placeOfText(area, id), known = written.peek()[place]?.revision ?? shown;
        forget(place);
        if (id === 'new') return;
        if (idOf(area, 'new') === id) beginAnother(area);
        try {
            await lookAtItem(area, id);
        } catch (refusal) {
            if (isGone(refusal as Refusal)) return;
            throw refusal;
        }
        const {draft, revision} = itemOf(area, id)!;
        if (!draft) throw new Refusal('This is published by now, and stays.');
        if (known != null && revision! > known)
            throw new Refusal('The draft was saved anew meanwhile. Look at it first.');
        await change(area, 'remove', {id, revision});
    });
}

/// What was written about something that is gone can be something new.
export function writeAnew(area: Area, id: string) {
    put(placeOfText(area, 'new'), {fields: unsentAbout(area, id)!});
    forget(findUnsent(area, id)![0]);
    beginAnother(area);
}

// --- What cannot be changed: answers, events, reports

const numbers = ({when, ...others}: Fields) => ({...others, ...when && {when: Number(when)}});

/// Back to where it was written, before what was written there since.
export function takeUp(place: string) {
    const {fields, tried} = written.peek()[place]!, texts = [tried?.fields.text, fields.text].filter(Boolean);
    put(place, {fields: {...tried?.fields, ...fields, text: texts.join('\n')}});
}

async function post(area: Area, verb: Verb, place: string, data: object): Promise<Item | null> {
    const one = written.peek()[place];
    if (!one) return null;                                    // it went out with an earlier press
    const {fields, tried: earlier, requestKey = crypto.randomUUID()} = one;
    const tried = earlier ? {...earlier, isLost: false} : {requestKey, fields};
    const latest = () => {
        const now = written.peek()[place];
        return now?.tried?.requestKey === tried.requestKey ? now : undefined;
    };
    put(place, {fields: earlier ? fields : {}, tried});
    let item: Item | null;
    try {
        item = await change(area, verb, {...numbers(tried.fields), ...data, requestKey: tried.requestKey});
    } catch (refusal) {
        const now = latest();
        if (now && !earlier && isRefused(refusal as Refusal)) takeUp(place);
        else if (now) put(place, {...now, tried: {...tried, isLost: true}});
        throw refusal;
    }
    const rest = latest()?.fields;
    if (rest && hasText(rest)) put(place, {fields: rest});
    else if (rest) forget(place);
    return earlier && rest && hasText(rest) ? post(area, verb, place, data) : item;
}

const turns: Record<string, ReturnType<typeof queue>> = {};

/// It leaves its place at once, and comes back when the service refuses it. Without an answer it is sent again as it
/// was, and then what was written since.
export const send = (area: Area, verb: Verb, place: string, data: object = {}) =>
    (turns[place] ??= queue())(() => post(area, verb, place, data));
