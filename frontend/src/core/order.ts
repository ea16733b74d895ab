/// Where something belongs that is put back into a list, which may have changed since: behind the nearest of those that
/// stood before it then.
export function placeAgain<Item>(item: Item, then: Item[], now: Item[]): number {
    const last = then.slice(0, then.indexOf(item)).findLast(one => now.includes(one));
    return last === undefined ? 0 : now.indexOf(last) + 1;
}
