/// Where something belongs that is put back into a list, which may have changed since: behind the nearest of those that
/// stood before it then.
export function placeAgain<Item>(item: Item, then: Item[], now: Item[]): number {
    const last = then.slice(0, then.indexOf(item)).findLast(one => now.includes(one));
    return last === undefined ? 0 : now.indexOf(last) + 1;
}

/// A list with those that were taken out of it before, each where it stood: they can be put back in any order.
export function withTaken<Item>(before: Item[], now: Item[]): Item[] {
    const whole = [...now];
    for (const one of before) if (!now.includes(one)) whole.splice(placeAgain(one, before, whole), 0, one);
    return whole;
}
