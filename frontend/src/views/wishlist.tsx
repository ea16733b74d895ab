import type {TargetedDragEvent} from 'preact';
import {computed, signal} from '@preact/signals';
import {invoke} from '../core/api';
import {placeAgain, withTaken} from '../core/order';
import {changeRecord, choose, preferences, refresh} from '../core/state';
import {ago, count, noLaterThanNow} from '../core/words';
import {Cover} from '../cover/cover';
import {sortOf} from '../game-parts/game-card';
import {gameOf, isThere, type Game} from '../library/games';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {Icon} from '../parts/icon';
import {MoveButtons} from '../parts/move-buttons';
import {attempt} from '../parts/refusal';
import {tell} from '../parts/toast';
import './wishlist.css';

/// By rank.
const all = computed(() => {
    const games = preferences.value?.games ?? {}, ranked = preferences.value?.wishlistOrder ?? [];
    const others = Object.keys(games).filter(id => games[id].wishlist && !ranked.includes(id)).sort();
    return [...ranked.filter(id => games[id]?.wishlist), ...others];
});

/// A game that has left the catalogue keeps its rank, for the core knows nothing else of it, and may come back.
const wished = computed(() => all.value.map(gameOf).filter(isThere));

/// With those that were taken off.
let known: string[] = [];

async function takeOff({id, title, choices: {wishlistAddedAt}}: Game) {
    const addedAt = noLaterThanNow(wishlistAddedAt);
    known = withTaken(known, all.peek());
    await choose(id, {wishlist: false});
    const putBack = () => changeRecord(() =>
        invoke('restore_wishlist', {gameId: id, rank: placeAgain(id, known, all.peek()) + 1, addedAt}));
    tell(`${title} is off your wishlist.`, {word: 'Undo', act: putBack});
}

/// To the place of the game that shows there now.
const move = (gameId: string, to: number) =>
    invoke('rank_wishlist', {gameId, rank: all.peek().indexOf(wished.peek()[to].id) + 1});

/// The game that the player drags, and the one over which it is.
const dragged = signal(''), over = signal('');
let pointerAt = 0;

/// What is dragged to an edge of the page brings further rows into sight.
function scrollAtEdges(page: Element) {
    if (!dragged.peek()) return;
    const {top, bottom} = page.getBoundingClientRect();
    page.scrollBy(0, pointerAt < top + 60 ? -12 : pointerAt > bottom - 60 ? 12 : 0);
    requestAnimationFrame(() => scrollAtEdges(page));
}

function Wish({game, at}: {game: Game; at: number}) {
    const {id, title, category, choices, entry} = game;
    const isFromAbove = wished.value.findIndex(one => one.id === dragged.value) < at;
    const take = ({currentTarget: row, dataTransfer, clientY}: TargetedDragEvent<Element>) => {
        dataTransfer?.setDragImage(row, 20, 20);
        dataTransfer?.setData('application/x-game', id);      // what carries nothing is dropped nowhere
        dragged.value = id;
        pointerAt = clientY;
        scrollAtEdges(row.closest('.scroller')!);
    };
    const enter = (event: DragEvent) => {
        if (!dragged.value) return;                           // something from elsewhere
        event.preventDefault();
        pointerAt = event.clientY;
        over.value = id;
    };
    const drop = (event: TargetedDragEvent<Element>) => {
        const row = event.currentTarget;
        event.preventDefault();
        void attempt(row, () => move(dragged.value, at).then(() => refresh()));
    };
    return (
        <li draggable class={over.value !== id ? '' : isFromAbove ? 'drop-below' : 'drop-above'}
            onDragStart={take} onDragOver={enter} onDrop={drop}
            onDragEnd={() => (dragged.value = over.value = '')}>
            <Icon name="drag" />
            <b>{at + 1}</b>
            <a href={`#/game/${id}`}>
                <Cover id={id} title={title} category={category} />
                <span>
                    {title}
                    <small>{sortOf(game)}</small>
                </span>
            </a>
            {entry ? <small class="good">Installed</small> : <small>Added {ago(choices.wishlistAddedAt)}</small>}
            <MoveButtons title={title} at={at} last={wished.value.length - 1} move={to => move(id, to)} />
            <Button kind="quiet" icon="close" aria-label={`Take ${title} off`} title="Take off"
                act={() => takeOff(game)} />
        </li>
    );
}

export function Wishlist() {
    const games = wished.value;
    return (
        <div class="page">
            <header class="page-head">
                <h1>Wishlist</h1>
                <small>{games.length > 0 && count(games.length, 'game')}</small>
            </header>
            {games.length ? (
                <ol class="ranked">{games.map((game, at) => <Wish key={game.id} game={game} at={at} />)}</ol>
            ) : (
                <Empty title="Nothing wished for yet">
                    <p>Put a game on your wishlist from its page, and rank it here.</p>
                    <a class="button primary" href="#/catalogue">Open the catalogue</a>
                </Empty>
            )}
        </div>
    );
}
