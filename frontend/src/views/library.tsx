import {computed, signal} from '@preact/signals';
import {collections, entryOf, releases, saveSettings, settings} from '../core/state';
import type {Settings} from '../core/records';
import {projects} from '../library/catalogue';
import {gameOf, gamesIn, library, orders, type Game} from '../library/games';
import {installable, updateFor} from '../library/jobs';
import {Choice, Empty, Select} from '../parts/controls';
import {GameCard} from '../parts/game-card';
import {addGame} from './add-game';
import {Button} from '../parts/button';
import {GameList, ViewChoice} from './game-list';

type Part = 'all' | 'installed' | 'favourites' | 'updates' | 'hidden';

const shownPart = signal<Part>('all');
export const showPart = (part: Part) => void (shownPart.value = part);

const parts: Record<Part, (game: Game) => boolean> = {
    all: game => !game.choices.hidden,
    installed: game => !!game.entry && !game.choices.hidden,
    favourites: game => game.choices.favorite && !game.choices.hidden,
    updates: game => !!game.entry && !!updateFor(game.entry, releases.value[game.id]),
    hidden: game => game.choices.hidden,
};

const shown = computed(() =>
    library.value.filter(parts[shownPart.value]).sort(orders[settings.value?.sort ?? 'title']));

const partNames = [
    ['all', 'All'], ['installed', 'Installed'], ['favourites', 'Favourites'], ['updates', 'Updates'],
    ['hidden', 'Hidden'],
] as const;

export const sortNames: [Settings['sort'], string][] = [
    ['title', 'By title'], ['recent', 'Last played'], ['added', 'Last added'], ['playtime', 'Most played'],
];

/// Some projects that can be installed at once; others each day.
function featured(): Game[] {
    const ready = projects.value.filter(({id}) => installable(releases.value[id]).length > 0 && !entryOf.value.has(id));
    const step = Math.ceil(ready.length / 16), today = Math.floor(Date.now() / 86_400_000) % step;
    return ready.filter((_, at) => at % step === today).map(({id}) => gameOf(id));
}

const visible = computed(() => library.value.filter(game => !game.choices.hidden));

/// The built-in shelves; any other name is a collection's.
export const shelves: Record<string, {title: string; games: () => Game[]}> = {
    recent: {
        title: 'Go on playing',
        games: () => visible.value.filter(game => game.activity?.lastPlayed).sort(orders.recent),
    },
    pinned: {title: 'Pinned', games: () => visible.value.filter(game => game.choices.pinned).sort(orders.title)},
    featured: {title: 'Ready to install', games: featured},
    'play-next': {
        title: 'Play next',
        games: () => visible.value.filter(game => game.choices.backlog === 'unplayed').sort(orders.added),
    },
};

function Shelf({name}: {name: string}) {
    const collection = collections.value.find(({id}) => id === name);
    const title = collection?.name ?? shelves[name]?.title;
    const games = (collection ? gamesIn(collection) : shelves[name]?.games() ?? []).slice(0, 20);
    return games.length > 0 && (
        <section class="shelf">
            <h2>{collection ? <a href={`#/collection/${name}`}>{title}</a> : title}</h2>
            <div class="shelf-games">
                {games.map(game => <GameCard key={game.id} game={game} />)}
            </div>
        </section>
    );
}

export function Library() {
    const isEmpty = library.value.length === 0, isWhole = shownPart.value === 'all';
    return (
        <div class="page">
            <header class="page-head">
                <h1>Library</h1>
                {!isEmpty && (
                    <Choice label="Show" value={shownPart.value} options={partNames}
                        change={showPart} />
                )}
                <small />
                <Button icon="plus" onClick={addGame}>Add a game</Button>
            </header>
            {isEmpty && (
                <Empty title="Your library is empty">
                    <p>Install something from the catalogue, or add a game that is on this computer already.</p>
                    <a class="button primary" href="#/catalogue">Open the catalogue</a>
                </Empty>
            )}
            {isWhole && settings.value?.homeShelves.map(name => <Shelf key={name} name={name} />)}
            {!isEmpty && (
                <header class="page-head">
                    <h2>{isWhole ? 'All games' : partNames.find(([part]) => part === shownPart.value)![1]}</h2>
                    <small>{shown.value.length}</small>
                    <Select label="Order" value={settings.value?.sort ?? 'title'} options={sortNames}
                        change={sort => saveSettings({sort})} />
                    <ViewChoice />
                </header>
            )}
            {shown.value.length > 0 ? (
                <GameList items={shown.value} read={game => game} label="Games" />
            ) : !isEmpty && <Empty title="Nothing here" />}
        </div>
    );
}
