import {computed, useSignal} from '@preact/signals';
import {invoke} from '../core/api';
import {choose, preferences, refresh} from '../core/state';
import {ago, count} from '../core/words';
import {Cover} from '../cover/cover';
import {gameOf, type Game} from '../library/games';
import {sortOf} from '../parts/game-card';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {Icon} from '../parts/icon';
import {say} from '../parts/refusal';
import {tell} from '../parts/toast';

const wished = computed(() => {
    const games = preferences.value?.games ?? {}, ranked = preferences.value?.wishlistOrder ?? [];
    const others = Object.keys(games).filter(id => games[id].wishlist && !ranked.includes(id)).sort();
    return [...ranked.filter(id => games[id]?.wishlist), ...others].map(gameOf);
});

async function take({id, title, choices}: Game, rank: number) {
    await choose(id, {wishlist: false});
    tell(`${title} is off your wishlist.`, async () => {
        await invoke('restore_wishlist', {gameId: id, rank, addedAt: choices.wishlistAddedAt});
        await refresh();
    });
}

const move = (gameId: string, rank: number) => invoke('rank_wishlist', {gameId, rank});

export function Wishlist() {
    const dragged = useSignal(''), over = useSignal('');
    const drop = async (event: DragEvent, rank: number) => {
        const row = event.currentTarget as Element, id = dragged.value;
        event.preventDefault();
        dragged.value = over.value = '';
        await move(id, rank).then(() => refresh(), refusal => say(row, refusal.message));
    };
    return (
        <div class="page">
            <header class="page-head">
                <h1>Wishlist</h1>
                <small>{wished.value.length > 0 && count(wished.value.length, 'game')}</small>
            </header>
            <ol class="ranked">
                {wished.value.map((game, at) => (
                    <li key={game.id} draggable class={over.value === game.id ? 'over' : ''}
                        onDragStart={() => (dragged.value = game.id)} onDragEnd={() => (over.value = '')}
                        onDragOver={event => {
                            event.preventDefault();
                            over.value = game.id;
                        }}
                        onDrop={event => drop(event, at + 1)}>
                        <Icon name="drag" />
                        <b>{at + 1}</b>
                        <a href={`#/game/${game.id}`}>
                            <Cover id={game.id} title={game.title} category={game.category} />
                            <span>
                                {game.title}
                                <small>{sortOf(game)}</small>
                            </span>
                        </a>
                        <small>Added {ago(game.choices.wishlistAddedAt)}</small>
                        <Button kind="quiet" icon="up" disabled={at === 0} aria-label={`Move ${game.title} up`}
                            title="Up" act={() => move(game.id, at)} />
                        <Button kind="quiet" icon="down" disabled={at === wished.value.length - 1}
                            aria-label={`Move ${game.title} down`} title="Down" act={() => move(game.id, at + 2)} />
                        <Button kind="quiet" icon="close" aria-label={`Take ${game.title} off`} title="Take off"
                            act={() => take(game, at + 1)} />
                    </li>
                ))}
            </ol>
            {!wished.value.length && (
                <Empty title="Nothing wished for yet">
                    <p>Put a game on your wishlist from its page, and rank it here.</p>
                    <a class="button primary" href="#/catalogue">Open the catalogue</a>
                </Empty>
            )}
        </div>
    );
}
