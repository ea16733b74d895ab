// Releases come out while nobody asks: whatever the player has, wants or follows is looked up once a day.
import {checkedAt, checkRelease, entries, preferences, releases} from '../core/state';

const minute = 60_000, day = 24 * 60 * minute;
const tried = new Map<string, number>();
const lastLook = (id: string) => Math.max(tried.get(id) ?? 0, checkedAt(releases.value[id]));

/// One game at a time, as some hosts answer only so often in an hour.
export async function lookAtNext() {
    const {games = {}, settings} = preferences.value ?? {};
    const chosen = Object.keys(games).filter(id => games[id].wishlist || games[id].followed);
    const owned = entries.value.filter(({custom}) => !custom).map(({gameId}) => gameId);
    const [next] = [...owned, ...chosen].sort((a, b) => lastLook(a) - lastLook(b)), now = Date.now();
    if (!next || settings!.offline || now < lastLook(next) + day) return;
    tried.set(next, now);
    await checkRelease(next).catch(() => {});
}

export const followReleases = () => void setInterval(lookAtNext, 5 * minute);
