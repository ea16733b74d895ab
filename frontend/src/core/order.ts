/// A list with an item at that place, whether it was in the list before or not.
export function placed<Item>(item: Item, at: number, list: Item[]): Item[] {
    const others = list.filter(one => one !== item);
    return [...others.slice(0, at), item, ...others.slice(at)];
}

/// Where something belongs that is put back into a list, which may have changed since: behind the nearest of those that
/// stood before it then.
export function placeAgain<Item>(item: Item, then: Item[], now: Item[]): number {
    const others = now.filter(one => one !== item);
    const last = then.slice(0, then.indexOf(item)).findLast(one => others.includes(one));
    return last === undefined ? 0 : others.indexOf(last) + 1;
}

/// A list with those that were taken out of it before, each where it stood: they can be put back in any order.
export const withTaken = <Item>(before: Item[], now: Item[]): Item[] => before.filter(one => !now.includes(one))
    .reduce((whole, one) => placed(one, placeAgain(one, before, whole), whole), now);
