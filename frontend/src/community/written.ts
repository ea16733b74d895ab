// What the player has written for the community and not sent yet, from the first letter on. Each text has a place of
// its own on this computer. `texts.ts` sends what can be changed afterwards, `posts.ts` what cannot.
import {keepUnsent} from '../core/unsent';
import {areaNamed, type Area, type Field} from './areas';

export type Fields = Partial<Record<Field | 'reason', string>>;

/// What was sent and is not answered yet. It is sent again under the same key, so that nothing is there twice.
export interface Try {
    requestKey: string;
    /// As they were sent first.
    fields: Fields;
    /// How often the same stood there before.
    timesBefore?: number;
    /// No answer will come any more.
    isLost?: boolean;
}

export interface Written {
    fields: Fields;
    tried?: Try;
    /// Of what it changes, when the player began: what was changed elsewhere since is not undone unseen.
    revision?: number | null;
    /// The draft has it all.
    isSaved?: boolean;
    /// Perhaps it is there under this key, just as it is.
    requestKey?: string;
}

/// A game or a day alone say nothing yet.
export const hasText = ({projectId, when, ...texts}: Fields) => Object.values(texts).some(text => text.trim());
export const waits = ({fields, tried, isSaved}: Written) => !isSaved && [fields, tried?.fields ?? {}].some(hasText);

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

const {all, put, forget} = keepUnsent('community', waits, revived);
export {put, forget};
export const writtenAt = (place: string): Written | undefined => all.value[place];

export function write(place: string, fields: Fields, revision?: number | null) {
    const {requestKey: _, ...before}: Written = all.peek()[place] ?? {fields: {}, revision};
    put(place, {...before, fields: {...before.fields, ...fields}, isSaved: false});
}

/// What the answer to a try is about. Nothing, where the player threw it away meanwhile or has signed out.
export function triedAt(place: string, {requestKey}: Try): Written | undefined {
    const now = all.peek()[place];
    return now?.tried?.requestKey === requestKey ? now : undefined;
}

/// Of what the player writes about one, or to it.
export const placeOf = (area: Area, id: string, verb: string) => `${area.name} ${id} ${verb}`;

/// Where something waits that is about one; "new" is the next one of theirs.
export const placeUnsent = ({name}: Area, id: string) =>
    Object.keys(all.value).find(place => place.startsWith(`${name} ${id} `) && waits(all.value[place]));

export function unsentAbout(area: Area, id: string): Fields | undefined {
    const place = placeUnsent(area, id), {tried, fields} = (place && writtenAt(place)) || {};
    return place ? {...tried?.fields, ...fields} : undefined;
}
