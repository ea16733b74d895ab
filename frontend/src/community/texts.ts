// What can be changed after it is sent: new texts, drafts, and what others see. The player changes it on top of one of
// its revisions. A new text goes on as a change of what it has become, as soon as the service has answered.
import {batch, effect, signal} from '@preact/signals';
import {isRefused, Refusal} from '../core/api';
import {isSame} from '../core/equal';
import * as memory from '../core/memory';
import {player} from '../core/state';
import {inTurn} from '../core/turns';
import type {Area, Verb} from './areas';
import {isGone, type Item} from './items';
import {change, isWhole, itemOf, lookAtItem} from './known';
import {forget, placeOf, placeUnsent, put, triedAt, unsentAbout, waits, writtenAt, type Fields} from './written';

/// What the player makes of one; "new" is the next one of theirs.
export const placeOfText = (area: Area, id: string) => placeOf(area, id, id === 'new' ? 'write ' : 'change ');
const textAt = (area: Area, id: string) => writtenAt(placeOfText(area, id));

export const textsOf = ({title, about, projectId, text}: Item): Fields =>
    ({title, name: title, about: about ?? '', projectId: projectId ?? '', text: text ?? ''});

/// What new ones have become, one after the other. The player goes on with the last, also after "back" and when the
/// page or their session comes back, until they begin another.
const begun = signal<Record<string, string[]>>({}), begunBy = () => `begun in the community by ${player.peek()}`;
/// Drafts that were taken away while their text goes on as a new one, and how many had begun before that.
const begunAnew = new Map<string, number>();
effect(() => {
    void player.value;
    begunAnew.clear();
    begun.value = memory.readRecord(begunBy()) ?? {};
});
export const idOf = ({name}: Area, id: string) => id === 'new' && begun.value[name]?.at(-1) || id;
function goOnWith({name}: Area, id: string) {
    begun.value = {...begun.peek(), [name]: [...begun.peek()[name] ?? [], id]};
    const latest = Object.entries(begun.peek()).map(([name, ids]) => [name, ids.slice(-1)]);
    memory.write(begunBy(), JSON.stringify(Object.fromEntries(latest)));
}
export const beginAnother = (area: Area) => goOnWith(area, '');
export const goesOnAnew = (id: string) => begunAnew.has(id);

/// Tells what a text is called by then: while it waits for its turn it may get an id or lose it, and the player begin
/// another.
function follow(area: Area, from: string): () => string {
    const firstSince = (count: number) => begun.peek()[area.name]?.slice(count).find(Boolean) ?? 'new';
    const id = idOf(area, from), {length} = begun.peek()[area.name] ?? [];
    return () => {
        const now = id === 'new' ? firstSince(length) : id, count = begunAnew.get(now);
        return count === undefined ? now : firstSince(count);
    };
}

/// It was changed since the player began, perhaps by themselves on another computer.
export function isOutdated(area: Area, id: string): boolean {
    const {revision, tried} = textAt(area, id) ?? {}, now = itemOf(area, id)?.revision;
    return revision != null && now != null && now > revision + (tried ? 1 : 0);
}

/// The player has seen what others made of it.
export const keepMine = (area: Area, id: string) =>
    put(placeOfText(area, id), {fields: textAt(area, id)!.fields, revision: itemOf(area, id)!.revision});

// --- Sending

/// All that the service is told, whatever of it the player has changed.
function wholeText({fields}: Area, known: Item | undefined, text: Fields): Fields {
    const all: Fields = {...known && textsOf(known), ...text};
    return Object.fromEntries(fields.map(field => [field, all[field]]));
}

const says = (area: Area, there: Item, text: Fields) =>
    isSame(wholeText(area, there, {}), wholeText(area, there, text));

/// Answers what has become of it. Where that can be seen, no answer is as good as one.
async function ask(area: Area, verb: Verb, text: Fields, more: {id?: string; requestKey: string}) {
    try {
        return await change(area, verb, {...text, ...more});
    } catch (refusal) {
        const there = more.id ? itemOf(area, more.id) : undefined;
        if (!there || !!there.draft !== (verb === 'save') || !says(area, there, text)) throw refusal;
        return there;
    }
}

/// Something else of one was changed since it showed as `before`, which a text that waits would not undo: that goes on
/// from there.
function goOnFrom(area: Area, before: Item) {
    const {id, draft, revision} = before, one = textAt(area, id), there = itemOf(area, id);
    if (one && there && one.revision === revision && there.revision !== revision && !there.draft === !draft
        && says(area, there, textsOf(before))) put(placeOfText(area, id), {...one, revision: there.revision});
}

/// The player sees one, which showed as `before` until now. What was sent without an answer, and stands there, has
/// arrived.
export function recognise(area: Area, id: string, before?: Item) {
    const one = textAt(area, id), there = itemOf(area, id);
    if (one?.tried && there && !there.draft && says(area, there, one.fields)) forget(placeOfText(area, id));
    else if (before) goOnFrom(area, before);
}

/// The service has made `item` of a text, and surely has `arrived` of it. What was written since goes on from there.
function settle(area: Area, id: string, item: Item, revision: number | null, arrived?: Fields) {
    const from = placeOfText(area, id), to = placeOfText(area, item.id), {fields} = writtenAt(from)!;
    const isSaved = !!arrived && isSame(fields, arrived), other = to !== from && writtenAt(to);
    if (other && waits(other)) {
        if (isSaved) forget(from);
        throw new Refusal('This has arrived, and you have changed it there. Send that first.');
    }
    batch(() => {
        forget(from);
        if (id === 'new') goOnWith(area, item.id);
        if (item.draft || !isSaved) put(to, {fields, revision, isSaved});
    });
}

/// Answers what it is called by then, and whether the service surely has all of it.
async function submit(area: Area, verb: Verb, id: string, text: Fields): Promise<{id: string; hasAll: boolean}> {
    const isNew = id === 'new', place = placeOfText(area, id);
    if (!isNew && !isWhole(area, id)) await lookAtItem(area, id);
    const one = writtenAt(place), known = itemOf(area, id);
    if (!one) return {id, hasAll: false};                     // the player has signed out
    const {fields, tried: earlier} = one, revision = one.revision ?? known?.revision;
    const tried = earlier ?? {requestKey: crypto.randomUUID(), fields: text};
    const giveUp = () => triedAt(place, tried) && put(place, {fields: writtenAt(place)!.fields, revision});
    put(place, {fields, revision, tried});

    const more = {...!isNew && {id, revision}, requestKey: tried.requestKey};
    const item = await ask(area, verb, wholeText(area, known, text), more).catch((refusal: Refusal) => {
        // Of a second try it tells nothing about the first. Where that was a change, the revision does.
        if (isRefused(refusal) && !(isNew && earlier)) giveUp();
        throw refusal;
    });
    if (!item) {
        giveUp();
        if (!earlier) throw new Refusal('This is not there any more.');
        return {id, hasAll: false};                           // what the earlier try had made was removed since
    }
    // After an earlier try the service may have that text, and others may have changed it since.
    const hasAll = !earlier || isSame(earlier.fields, text), next = (revision ?? 0) + 1;
    const isTheirs = earlier && (item.revision ?? 0) > next;
    if (triedAt(place, tried)) settle(area, id, item, isTheirs ? next : item.revision, hasAll ? text : undefined);
    return {id: item.id, hasAll};
}

/// Keeps it where only the player sees it.
export function saveDraft(area: Area, from: string): Promise<void> {
    const idNow = follow(area, from);
    return inTurn(area.name, async () => {
        const id = idNow(), one = textAt(area, id), isDraft = id === 'new' || itemOf(area, id)?.draft;
        if (isDraft && one && waits(one) && !isOutdated(area, id)) await submit(area, 'save', id, one.fields);
    });
}

/// Lets others see it as it is now, without what is written later. Answers its id, and whether there is such a rest.
export function publish(area: Area, from: string): Promise<{id: string; isUnsent: boolean}> {
    const idNow = follow(area, from), text = textAt(area, idNow())?.fields ?? {};
    return inTurn(area.name, async () => {
        let id = idNow(), isOut = false;
        while (!isOut && textAt(area, id)) {
            const verb = id === 'new' ? 'write' : 'change', sent = await submit(area, verb, id, text);
            isOut = sent.hasAll && (verb === 'change' || !area.verbs.save);
            ({id} = sent);
        }
        const rest = textAt(area, id);
        return {id, isUnsent: !!rest && waits(rest)};
    });
}

/// What has become of a text that was saved; nothing once it is gone.
async function savedNow(area: Area, id: string): Promise<Item | undefined> {
    await lookAtItem(area, id).catch((refusal: Refusal) => {
        if (!isGone(refusal)) throw refusal;
    });
    return itemOf(area, id);
}

/// The draft is gone. Whoever wants to keep what was in it goes on with that as a new text, unless another one waits
/// there: then the page of the draft offers it.
function endDraft(area: Area, id: string, isWanted: boolean) {
    const text = textAt(area, id), goesOn = !isWanted && !!text && waits(text);
    if (!text || goesOn && unsentAbout(area, 'new')) return;  // without a text the player has signed out
    forget(placeOfText(area, id));
    if (goesOn || idOf(area, 'new') === id) beginAnother(area);
    if (!goesOn) return;
    put(placeOfText(area, 'new'), {fields: text.fields});
    begunAnew.set(id, begun.peek()[area.name].length);
}

/// Until the service has answered, all that is in the draft is kept here too: the player may think better of it.
async function removeDraft(area: Area, draft: Item, isWanted: () => boolean) {
    const {id, revision} = draft, end = () => endDraft(area, id, isWanted());
    put(placeOfText(area, id), {fields: wholeText(area, draft, textAt(area, id)?.fields ?? {}), revision});
    await change(area, 'remove', {id, revision}, end).catch(refusal => {
        if (itemOf(area, id)) throw refusal;
        end();
    });
}

/// Takes away what the player wrote, and the draft that it has become. What others see by now stays, and so does what
/// was written elsewhere and does not show here yet. It may have to wait for a slow service: where the player does not
/// want it any more by then, all that they wrote stays. Answers false for what is published by now.
export function throwAway(area: Area, from: string, isWanted = () => true): Promise<boolean> {
    const idNow = follow(area, from), shown = itemOf(area, idNow()), before = textAt(area, idNow());
    const isOnlyHere = shown && (!shown.draft || isOutdated(area, idNow()));
    return inTurn(area.name, async () => {
        const id = idNow(), one = textAt(area, id), known = one?.revision ?? shown?.revision;
        const isOut = !!before && !one, isSaved = !isOut && id !== 'new' && !isOnlyHere;
        const saved = isSaved ? await savedNow(area, id) : undefined;
        if (!isWanted()) return true;
        if (isOut) return false;
        if (!saved?.draft) {
            forget(placeOfText(area, id));
            if (isSaved && idOf(area, 'new') === id) beginAnother(area);
            return !saved;
        }
        const isOwn = !!one?.tried && says(area, saved, one.tried.fields);
        if (known != null && saved.revision! > known && !isOwn) {
            if (one) put(placeOfText(area, id), {fields: one.fields, revision: known});
            throw new Refusal('The draft was saved anew meanwhile. Look at it first.');
        }
        await removeDraft(area, saved, isWanted);
        return true;
    });
}

/// Changes something else of one, on top of its latest revision. Its answer may get lost.
export const changeBeside = (area: Area, verb: Verb, id: string, data: (now: Item) => object) =>
    inTurn(area.name, async () => {
        const before = itemOf(area, id)!, {revision} = before;
        await change(area, verb, {id, revision, ...data(before)}).finally(() => goOnFrom(area, before));
    });

/// What was written about something that is gone can be something new.
export function writeAnew(area: Area, id: string) {
    put(placeOfText(area, 'new'), {fields: unsentAbout(area, id)!});
    forget(placeUnsent(area, id)!);
    beginAnother(area);
}
