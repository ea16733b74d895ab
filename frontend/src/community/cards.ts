// The cards that the player finds while playing. One comes with each session, so the window asks for it as long as a
// game runs, also while it is hidden.
import {invoke} from '../core/api';
import {list, optional, orNull, received} from '../core/received';
import {go} from '../core/route';
import {ownedByPlayer, player, refresh, running} from '../core/state';
import {gameOf} from '../library/games';
import {tell} from '../parts/toast';
import {item, type Item} from './items';

const minute = 60_000;

/// None, before the service has told.
export const cards = ownedByPlayer<Item[] | null>(null);

const ask = (action: string, data: object) => invoke('collectible_request', {action, data});

export async function lookAtCards() {
    cards.value = received<{cards: Item[] | null}>(await ask('snapshot', {}), {cards: optional(list(item))}).cards;
}

/// When to ask next, by session.
const due = new Map<string, number>();

async function drop(gameId: string) {
    const {card} = received<{card: Item | null}>(await ask('drop', {gameId}), {card: orNull(item)});
    if (!card) return;
    if (cards.value) cards.value = [card, ...cards.value];
    tell(`You found a card in ${gameOf(gameId).title}: “${card.title}”.`, {word: 'Show', act: () => go('/person')});
}

/// A minute after a game has begun, then every ten minutes. Nobody hears of a private session.
export async function lookForCards() {
    if (!player.value) return;
    if (document.hidden) await refresh();                     // nobody else looks at the library then
    for (const {gameId, startedAt, canShareGame} of running.value) {
        if (!canShareGame) continue;
        const session = `${gameId} ${startedAt}`, now = Date.now();
        if (now < (due.get(session) ?? startedAt + minute)) continue;
        due.set(session, now + 10 * minute);
        await drop(gameId).catch(() => {});                   // the next time will do
    }
}

export const followCards = () => void setInterval(lookForCards, minute / 2);
