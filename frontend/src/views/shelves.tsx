// Rows of some games above all others, and below them what can be installed.
import {computed} from '@preact/signals';
import {useMemo} from 'preact/hooks';
import {placeAgain, placed, withTaken} from '../core/order';
import {collections, releases, saveSettings, settings} from '../core/state';
import {needsOf, projects, type Project} from '../library/catalogue';
import {gameOf, gamesIn, library, orders, type Game} from '../library/games';
import {canInstall} from '../library/jobs';
import {Button} from '../parts/button';
import {tell} from '../parts/toast';
import {Covers} from './game-list';
import './shelves.css';

export const isShown = ({choices}: Game) => !choices.hidden;
export const visible = computed(() => library.value.filter(isShown));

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

export function Shelf({name}: {name: string}) {
    const collection = collections.value.find(({id}) => id === name);
    const title = collection?.name ?? shelves[name]?.title;
    const games = useSteady(collection
        ? gamesIn(collection).filter(isShown).sort(orders[settings.value!.sort])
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
