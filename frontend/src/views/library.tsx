import {computed, signal} from '@preact/signals';
import {useMemo} from 'preact/hooks';
import {placeAgain, placed, withTaken} from '../core/order';
import {collections, releases, saveSettings, settings} from '../core/state';
import {count} from '../core/words';
import {needsOf, projects, queries, search, type Project} from '../library/catalogue';
import {gameOf, gamesIn, library, orders, type Game} from '../library/games';
import {canInstall, updateFor} from '../library/jobs';
import {Button} from '../parts/button';
import {Choice, Empty} from '../parts/controls';
import {tell} from '../parts/toast';
import {addGame} from './add-game';
import {searchCatalogue} from './catalogue';
import {lookForUpdates} from './downloads';
import {Covers, GameList, OrderChoice, ViewChoice} from './game-list';
import './library.css';

type Part = 'all' | 'installed' | 'favourites' | 'updates' | 'hidden';

const partNames = [
    ['all', 'All'], ['installed', 'Installed'], ['favourites', 'Favourites'], ['updates', 'Updates'],
    ['hidden', 'Hidden'],
] as const;

/// What each shows; and what it says when it is empty, with the way to change that.
const parts: Record<Part, {holds: (game: Game) => boolean; nothing: string; way: string}> = {
    all: {
        holds: game => !game.choices.hidden,
        nothing: 'Every game is hidden', way: '“Hidden” shows them, and their pages bring them back.',
    },
    installed: {
        holds: game => !!game.entry && !game.choices.hidden,
        nothing: 'No game is installed', way: 'A game’s page installs it, or takes a copy that you have.',
    },
    favourites: {
        holds: game => game.choices.favorite && !game.choices.hidden,
        nothing: 'No favourites yet', way: 'The star on a game’s page makes it one.',
    },
    updates: {
        holds: game => !!game.entry && !!updateFor(game.entry, releases.value[game.id]),
        nothing: 'No updates are known', way: 'New releases of your games stand here once they are found.',
    },
    hidden: {
        holds: game => game.choices.hidden,
        nothing: 'No game is hidden', way: 'The menu on a game’s page keeps it out of your library’s lists.',
    },
};

const shownPart = signal<Part>('all');
export const showPart = (part: Part) => void (shownPart.value = part);

const visible = computed(() => library.value.filter(parts.all.holds));
/// Few games are seen at a glance; shelves of our own would only repeat them.
const hasMany = computed(() => visible.value.length > 12);
const shown = computed(() => {
    const inOrder = orders[settings.value?.sort ?? 'title'];
    const pinnedFirst = (a: Game, b: Game) => Number(b.choices.pinned) - Number(a.choices.pinned) || inOrder(a, b);
    return library.value.filter(parts[shownPart.value].holds).sort(hasMany.value ? inOrder : pinnedFirst);
});
const found = computed(() => search(visible.value, queries.library.value));

/// A dozen of them or a few more, and others each day.
function ofToday(list: Project[]): Project[] {
    const step = Math.floor(list.length / 12) || 1, today = Math.floor(Date.now() / 86_400_000) % step;
    return list.filter((_, at) => at % step === today);
}

/// Some projects that can be installed at once and are not in the library yet: games that need nothing else first, then
/// those for which the player must have something. What is installed or looked up meanwhile only leaves: the others stay
/// until tomorrow.
function featured(): Game[] {
    const own = new Set(library.value.map(({id}) => id)), all = projects.value.filter(one => canInstall(one));
    const placeOf = (one: Project) => (one.category !== 'Games' ? 2 : needsOf(one) ? 1 : 0);
    return [0, 1, 2].flatMap(place => ofToday(all.filter(one => placeOf(one) === place)))
        .filter(one => !own.has(one.id) && canInstall(one, releases.value[one.id])).map(({id}) => gameOf(id));
}

/// The built-in shelves; any other name is a collection's.
export const shelves: Record<string, {title: string; games: () => Game[]}> = {
    recent: {
        title: 'Go on playing',
        games: () => visible.value.filter(game => game.entry && game.activity?.lastPlayed).sort(orders.recent),
    },
    pinned: {title: 'Pinned', games: () => visible.value.filter(game => game.choices.pinned).sort(orders.title)},
    featured: {title: 'Ready to install', games: featured},
    'play-next': {
        title: 'Play next',
        games: () => visible.value.filter(game => game.choices.backlog === 'unplayed').sort(orders.added),
    },
};

/// The games in the order that they had when the page opened or its order was chosen, new ones last: the next press
/// meets the game that it is meant for.
function useSteady(games: Game[]): Game[] {
    const places = useMemo(() => new Map(games.map(({id}, at) => [id, at])), [settings.value!.sort]);
    const placeOf = ({id}: Game) => places.get(id) ?? places.size;
    return games.toSorted((a, b) => placeOf(a) - placeOf(b));
}

/// With those that were taken off the page.
let knownShelves: string[] = [];

function Shelf({name}: {name: string}) {
    const collection = collections.value.find(({id}) => id === name);
    const title = collection?.name ?? shelves[name]?.title;
    const games = useSteady(collection
        ? gamesIn(collection).filter(parts.all.holds).sort(orders[settings.value!.sort])
        : shelves[name]?.games() ?? []);
    const takeAway = async () => {
        await saveSettings(({homeShelves}) => {
            knownShelves = withTaken(knownShelves, homeShelves);
            return {homeShelves: homeShelves.filter(one => one !== name)};
        });
        const putBack = () => saveSettings(({homeShelves}) => {
            const isThere = name in shelves || collections.value.some(({id}) => id === name);
            if (!isThere) throw new Error(`The collection “${title}” is gone.`);
            return {homeShelves: placed(name, placeAgain(name, knownShelves, homeShelves), homeShelves)};
        });
        tell(`“${title}” is off this page. The settings bring it back.`, {word: 'Undo', act: putBack});
    };
    return games.length > 0 && (
        <section class="shelf">
            <h2>
                {collection ? <a href={`#/collection/${name}`}>{title}</a> : title}
                <Button kind="quiet" icon="close" aria-label={`Take “${title}” off this page`}
                    title="Take off this page" act={takeAway} />
            </h2>
            <Covers most={1} items={games} read={game => game} label={title} isOwn={name !== 'featured'} />
        </section>
    );
}

function Games() {
    const part = shownPart.value, isWhole = part === 'all', chosen = isWhole ? settings.value!.homeShelves : [];
    const above = chosen.filter(name => name !== 'featured' && (hasMany.value || !(name in shelves)));
    return (
        <>
            <header class="page-head">
                <h1>Library</h1>
                <Choice label="Show" value={part} options={partNames} change={showPart} />
                <small />
                <Button icon="plus" onClick={addGame}>Add a game</Button>
            </header>
            {above.map(name => <Shelf key={name} name={name} />)}
            <header class="page-head">
                {isWhole && <h2>All games</h2>}
                <small>{count(shown.value.length, 'game')}</small>
                <OrderChoice />
                <ViewChoice />
            </header>
            {shown.value.length ? <GameList isOwn items={shown.value} read={game => game} label="Games" />
                : (
                    <Empty title={parts[part].nothing}>
                        <p>{parts[part].way}</p>
                        {part === 'updates' && <Button icon="refresh" act={lookForUpdates}>Check for updates</Button>}
                    </Empty>
                )}
            {chosen.includes('featured') && <Shelf name="featured" />}
        </>
    );
}

/// What a search finds in the library, and the way to the same search in the catalogue.
function Found() {
    const query = queries.library.value;
    const further = <Button icon="catalogue" onClick={() => searchCatalogue(query)}>Search the catalogue</Button>;
    return (
        <>
            <header class="page-head">
                <h1>Library</h1>
                <small>{count(found.value.length, 'game')} found</small>
                {found.value.length > 0 && further}
                <ViewChoice />
            </header>
            {found.value.length ? <GameList isOwn items={found.value} read={game => game} label="Games" />
                : <Empty title={`No “${query.trim()}” in your library`}>{further}</Empty>}
        </>
    );
}

/// Where a new player's games come from.
function Welcome() {
    return (
        <>
            <header class="page-head"><h1>Pick your first game</h1></header>
            <p class="soft">Install something from the catalogue, or add a game that is on this PC already.</p>
            <div class="buttons">
                <a class="button primary" href="#/catalogue">Open the catalogue</a>
                <Button icon="plus" onClick={addGame}>Add a game</Button>
            </div>
            <section class="shelf">
                <h2>{shelves.featured.title}</h2>
                <Covers most={2} items={featured()} read={game => game} label={shelves.featured.title} />
            </section>
        </>
    );
}

export function Library() {
    return (
        <div class="page">
            {queries.library.value.trim() ? <Found /> : library.value.length ? <Games /> : <Welcome />}
        </div>
    );
}
