// What nobody can change once it is there: answers, events, reports.
import {isRefused, type Refusal} from '../core/api';
import {inTurn} from '../core/turns';
import type {Area, Verb} from './areas';
import type {Item} from './items';
import {change, itemOf, lookBriefly} from './known';
import {forget, hasText, placeOf, put, triedAt, writtenAt, type Fields, type Try, type Written} from './written';

const numbers = ({when, ...others}: Fields) => ({...others, ...when && {when: Number(when)}});

/// What was sent, before what was written since.
function joined({fields, tried}: Written): Fields {
    const texts = [tried?.fields.text, fields.text].filter(Boolean);
    return {...tried?.fields, ...fields, text: texts.join('\n')};
}

/// How often that stands there: an answer of the player's, or an event and the like, which has more than a text.
function timesThere(area: Area, id: string, {title, projectId, text = ''}: Fields): number {
    const {posts, items} = itemOf(area, id) ?? {}, words = text.trim();
    if (title === undefined && projectId === undefined)
        return posts?.filter(post => post.mine && post.text === words).length ?? 0;
    return items?.filter(part => (part.text ?? part.about ?? '') === words
        && (title === undefined ? part.projectId === projectId : part.title === title.trim())).length ?? 0;
}

/// It can be seen there, which is as good as an answer.
const isThere = (area: Area, id: string, {fields, timesBefore = Infinity}: Try) =>
    timesThere(area, id, fields) > timesBefore;

/// The try is over. Answers whether the player has written on since.
function goOn(place: string, tried: Try): boolean {
    const rest = triedAt(place, tried)?.fields, hasMore = !!rest && hasText(rest);
    if (hasMore) put(place, {fields: rest});
    else if (rest) forget(place);
    return hasMore;
}

/// The player sees what there is. What was sent without an answer, and stands there, has arrived.
export function recognisePost(area: Area, id: string, place = placeOf(area, id, 'say')) {
    const tried = writtenAt(place)?.tried;
    if (tried?.isLost && isThere(area, id, tried)) goOn(place, tried);
}

/// What was sent without an answer can be changed again, unless it can be seen by now: it would be there twice.
/// Sent as it was, it is not. Answers whether there is something to change.
export async function takeUp(area: Area, id: string, place: string): Promise<boolean> {
    if (id !== 'new') await lookBriefly(area, id);
    recognisePost(area, id, place);
    const one = writtenAt(place);
    if (one?.tried)
        put(place, {fields: joined(one), requestKey: hasText(one.fields) ? undefined : one.tried.requestKey});
    return !!one;
}

type About = {id?: string; postId?: string; title?: string};

async function post(area: Area, verb: Verb, place: string, data: About): Promise<Item | null> {
    const one = writtenAt(place);
    if (!one) return null;                                    // it went out with an earlier press
    const {fields, tried: earlier, requestKey = crypto.randomUUID()} = one, {id = ''} = data;
    const tried: Try = earlier ? {...earlier, isLost: false}
        : {requestKey, fields, timesBefore: timesThere(area, id, fields)};
    put(place, {fields: earlier ? fields : {}, tried});

    const all = {...numbers(tried.fields), ...data, requestKey: tried.requestKey};
    const item = await change(area, verb, all).catch((refusal: Refusal) => {
        if (isThere(area, id, tried)) return itemOf(area, id)!;
        const now = triedAt(place, tried), isBack = !earlier && isRefused(refusal);
        if (now) put(place, isBack ? {fields: joined(now)} : {...now, tried: {...tried, isLost: true}});
        throw refusal;
    });
    const hasMore = goOn(place, tried);
    return earlier && hasMore ? post(area, verb, place, data) : item;
}

/// It leaves its place at once, and comes back when the service refuses it. Without an answer it is sent again as it
/// was, and then what was written since.
export const send = (area: Area, verb: Verb, place: string, data: About = {}) =>
    inTurn(place, () => post(area, verb, place, data));
