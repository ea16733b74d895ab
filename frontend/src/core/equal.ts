/// The new value with every part that did not change taken from the old one, so that only what changed is drawn.
export function keepEqual<Value>(old: unknown, value: Value): Value {
    if (Object.is(old, value) || typeof value !== 'object' || value === null || typeof old !== 'object' || old === null)
        return value;
    if (Array.isArray(value) !== Array.isArray(old)) return value;
    const before = old as Record<string, unknown>, now = value as Record<string, unknown>;
    const keys = Object.keys(now);
    let isSame = keys.length === Object.keys(before).length;
    for (const key of keys) {
        const kept = keepEqual(before[key], now[key]);
        if (!Object.is(kept, before[key]) || !(key in before)) isSame = false;
        now[key] = kept;
    }
    return isSame ? (old as Value) : value;
}

/// `keepEqual` changes what it is given, so it gets a copy.
export const isSame = (one: unknown, other: unknown) => one === other || keepEqual(one, structuredClone(other)) === one;
