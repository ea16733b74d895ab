import {computed, signal} from '@preact/signals';
import {releases, settings} from '../core/state';
import {count} from '../core/words';
import {queries, search} from '../library/catalogue';
import {library, orders, type Game} from '../library/games';
import {updateFor} from '../library/jobs';
import {Button} from '../parts/button';
import {Choice, Empty} from '../parts/controls';
import {addGame} from './add-game';
import {searchCatalogue} from './catalogue';
import {lookForUpdates} from './downloads';
import {Covers, GameList, OrderChoice, ViewChoice} from './game-list';
import {isShown, Shelf, shelves, visible} from './shelves';

type Part = 'all' | 'installed' | 'favourites' | 'updates' | 'hidden';

const partNames = [
    ['all', 'All'], ['installed', 'Installed'], ['favourites', 'Favourites'], ['updates', 'Updates'],
    ['hidden', 'Hidden'],
] as const;

/// What each shows; and what it says when it is empty, with the way to change that.
const parts: Record<Part, {holds: (game: Game) => boolean; nothing: string; way: string}> = {
    all: {
        holds: isShown,
        nothing: 'Every game is hidden', way: '“Hidden” shows them, and their pages bring them back.',
    },
    installed: {
        holds: game => !!game.entry && isShown(game),
        nothing: 'No game is installed', way: 'A game’s page installs it, or takes a copy that you have.',
    },
    favourites: {
        holds: game => game.choices.favorite && isShown(game),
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

/// Few games are seen at a glance; shelves of our own would only repeat them.
const hasMany = computed(() => visible.value.length > 12);
const shown = computed(() => {
    const inOrder = orders[settings.value?.sort ?? 'title'];
    const pinnedFirst = (a: Game, b: Game) => Number(b.choices.pinned) - Number(a.choices.pinned) || inOrder(a, b);
    return library.value.filter(parts[shownPart.value].holds).sort(hasMany.value ? inOrder : pinnedFirst);
});
const found = computed(() => search(visible.value, queries.library.value));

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
    const {title, games} = shelves.featured;
    return (
        <>
            <header class="page-head"><h1>Pick your first game</h1></header>
            <p class="soft">Install something from the catalogue, or add a game that is on this PC already.</p>
            <div class="buttons">
                <a class="button primary" href="#/catalogue">Open the catalogue</a>
                <Button icon="plus" onClick={addGame}>Add a game</Button>
            </div>
            <section class="shelf">
                <h2>{title}</h2>
                <Covers most={2} items={games()} read={game => game} label={title} />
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
