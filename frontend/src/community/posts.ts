// What nobody can change once it is there: answers, events, reports.
import type {Refusal} from '../core/api';
import {inTurn} from '../core/turns';
import type {Area, Verb} from './areas';
import {isRefused, type Item, type Post} from './items';
import {change, itemOf} from './known';
import {forget, hasText, put, triedAt, writtenAt, type Fields, type Try, type Written} from './written';

const numbers = ({when, ...others}: Fields) => ({...others, ...when && {when: Number(when)}});

/// What was sent, before what was written since.
function joined({fields, tried}: Written): Fields {
    const texts = [tried?.fields.text, fields.text].filter(Boolean);
    return {...tried?.fields, ...fields, text: texts.join('\n')};
}

/// What was sent without an answer can be changed again. Sent as it is, it is still not there twice.
export function takeUp(place: string) {
    const one = writtenAt(place)!, {fields, tried} = one;
    put(place, {fields: joined(one), requestKey: hasText(fields) ? undefined : tried?.requestKey});
}

/// Answers what it belongs to. Where it can be seen there, no answer is as good as one.
async function ask(area: Area, verb: Verb, data: {id?: string; text?: string; requestKey: string}) {
    const {id = '', text = ''} = data, isIt = (post: Post) => post.mine && post.text === text.trim();
    const times = () => itemOf(area, id)?.posts?.filter(isIt).length ?? 0, before = times();
    try {
        return await change(area, verb, data);
    } catch (refusal) {
        if (times() > before) return itemOf(area, id)!;
        throw refusal;
    }
}

async function post(area: Area, verb: Verb, place: string, data: object): Promise<Item | null> {
    const one = writtenAt(place);
    if (!one) return null;                                    // it went out with an earlier press
    const {fields, tried: earlier, requestKey = crypto.randomUUID()} = one;
    const tried: Try = earlier ? {...earlier, isLost: false} : {requestKey, fields};
    put(place, {fields: earlier ? fields : {}, tried});

    const all = {...numbers(tried.fields), ...data, requestKey: tried.requestKey};
    const item = await ask(area, verb, all).catch((refusal: Refusal) => {
        const now = triedAt(place, tried), isBack = !earlier && isRefused(refusal);
        if (now) put(place, isBack ? {fields: joined(now)} : {...now, tried: {...tried, isLost: true}});
        throw refusal;
    });
    const rest = triedAt(place, tried)?.fields, hasMore = !!rest && hasText(rest);
    if (hasMore) put(place, {fields: rest});
    else if (rest) forget(place);
    return earlier && hasMore ? post(area, verb, place, data) : item;
}

/// It leaves its place at once, and comes back when the service refuses it. Without an answer it is sent again as it
/// was, and then what was written since.
export const send = (area: Area, verb: Verb, place: string, data: object = {}) =>
    inTurn(place, () => post(area, verb, place, data));
