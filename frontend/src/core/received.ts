// What services answer is not ours, and the core hands much of it on as it came. Pages read it where it arrives: a list
// leaves out what cannot be shown, and an answer that lacks what was asked for is refused.
import {Refusal} from './api';

/// Answers undefined for what cannot be shown.
type Read<Value> = (from: unknown) => Value | undefined;
/// Those that the pages rely on; the others stay as they came.
type Members<Value> = {[Name in keyof Value]?: Read<Value[Name]>};

const only = <Value>(holds: (from: Value) => boolean): Read<Value> =>
    from => (holds(from as Value) ? from as Value : undefined);

export const text = only<string>(from => typeof from === 'string');
/// Names something, and may stand in an address.
export const key = only<string>(from => typeof from === 'string' && /^[\w.~-]{1,128}$/.test(from));
export const number = only<number>(Number.isFinite);
/// Unix milliseconds. The calendar ends before the numbers do.
export const time = only<number>(from => Number.isFinite(from) && !isNaN(+new Date(from)));
/// "2026-12-31".
export const calendarDay = only<string>(from => typeof from === 'string' && !isNaN(Date.parse(`${from}T00:00`)));

export const orNone = <Value>(read: Read<Value>): Read<Value | null> => from => (from == null ? null : read(from));

/// For what may be gone or never was there. Only the service's own null says so, for the player loses something by it.
export const orNull = <Value>(read: Read<Value>): Read<Value | null> => from => (from === null ? null : read(from));

/// For what a page can do without: a value of another kind is as good as none.
export const optional = <Value>(read: Read<Value>): Read<Value | null> => from => read(from) ?? null;

export const list = <Item>(read: Read<Item>): Read<Item[]> => from =>
    (Array.isArray(from) ? from.map(one => read(one)).filter(one => one !== undefined) : undefined);

/// For a list that means something else when one is missing.
export const wholeList = <Item>(read: Read<Item>): Read<Item[]> => from => {
    const items = list(read)(from);
    return items?.length === (from as unknown[])?.length ? items : undefined;
};

export const record = <Value extends object>(members: Members<Value>): Read<Value> => from => {
    if (typeof from !== 'object' || from === null) return undefined;
    const value = {...from} as Value;
    for (const name in members) {
        const member = members[name]!(value[name]);
        if (member === undefined) return undefined;
        value[name] = member;
    }
    return value;
};

export function received<Value extends object>(answer: unknown, members: Members<Value>): Value {
    const value = record(members)(answer);
    if (!value) throw new Refusal('The community service returned an unexpected response.');
    return value;
}
