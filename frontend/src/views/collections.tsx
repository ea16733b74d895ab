import type {TargetedKeyboardEvent} from 'preact';
import {computed, useSignal} from '@preact/signals';
import {useLayoutEffect, useMemo, useRef} from 'preact/hooks';
import {invoke} from '../core/api';
import {placed} from '../core/order';
import type {Collection} from '../core/records';
import {go, place2, prepareTurn} from '../core/route';
import {choose, collections, saveSettings, settings} from '../core/state';
import {count} from '../core/words';
import {Cover} from '../cover/cover';
import {projects, search} from '../library/catalogue';
import {gameOf, gamesIn, library, orders, type Game} from '../library/games';
import {Button} from '../parts/button';
import {Empty, Tick} from '../parts/controls';
import {ask, closeDialog, confirm, thenClose} from '../parts/dialog';
import {Menu} from '../parts/menu';
import {editCollection, newCollection} from './collection-form';
import {GameList, OrderChoice, ViewChoice} from './game-list';
import './collections.css';

const ids = computed(() => collections.value.map(({id}) => id));

/// Puts a collection one place further up or down.
function shift(id: string, by: number) {
    const order = placed(id, ids.value.indexOf(id) + by, ids.value);
    return invoke('reorder_collections', {expected: ids.value, order});
}

/// The covers of a collection's first games, drawn once it comes in sight.
function Fan({games}: {games: Game[]}) {
    const fan = useRef<HTMLSpanElement>(null), isSeen = useSignal(false);
    useLayoutEffect(() => {
        const sight = new IntersectionObserver(changes => {
            if (!changes.some(one => one.isIntersecting)) return;
            isSeen.value = true;
            sight.disconnect();
        }, {rootMargin: '200px'});
        sight.observe(fan.current!);
        return () => sight.disconnect();
    }, []);
    return (
        <span ref={fan} class="fan">
            {isSeen.value && games.slice(0, 4).map(game => (
                <Cover key={game.id} id={game.id} title={game.title} category={game.category} />
            ))}
        </span>
    );
}

function CollectionCard({collection}: {collection: Collection}) {
    const {id, name, color, rules} = collection, games = gamesIn(collection), at = ids.value.indexOf(id);
    return (
        <li class={color}>
            <a href={`#/collection/${id}`}>
                <Fan games={games} />
                <strong>{name}</strong>
                <small>{count(games.length, 'game')}{rules && ', fills by itself'}</small>
            </a>
            <span class="buttons">
                <Button kind="quiet" icon="back" disabled={at === 0} aria-label={`Move ${name} forward`}
                    title="Earlier" act={() => shift(id, -1)} />
                <Button kind="quiet" icon="forward" disabled={at === ids.value.length - 1}
                    aria-label={`Move ${name} back`} title="Later" act={() => shift(id, 1)} />
            </span>
        </li>
    );
}

export function Collections() {
    return (
        <div class="page">
            <header class="page-head">
                <h1>Collections</h1>
                <small />
                {collections.value.length > 0 && (
                    <Button icon="plus" onClick={newCollection}>New collection</Button>
                )}
            </header>
            {collections.value.length ? (
                <ul class="collections">
                    {collections.value.map(one => <CollectionCard key={one.id} collection={one} />)}
                </ul>
            ) : (
                <Empty title="No collections yet">
                    <p>Group your games as you like, or let rules do it.</p>
                    <Button kind="primary" icon="plus" onClick={newCollection}>New collection</Button>
                </Empty>
            )}
        </div>
    );
}

/// Ticks the games of a collection. Without a search the list is the library's; a search finds every project too.
function ChooseGames({collection}: {collection: Collection}) {
    const [before, own, all] = useMemo(() => {
        const inside = gamesIn(collection).map(({id}) => id);
        const own = new Set([...inside, ...library.value.toSorted(orders.title).map(({id}) => id)]);
        const all = new Set([...own, ...projects.value.map(({id}) => id)]);
        return [inside, [...own].map(gameOf), [...all].map(gameOf)];
    }, []);
    const words = useSignal(''), picked = useSignal(before);
    const found = words.value.trim() ? search(all, words.value).slice(0, 60) : own;
    const flip = (id: string, isOn: boolean) =>
        (picked.value = isOn ? [...picked.value, id] : picked.value.filter(one => one !== id));
    /// To what was found: the player is not done yet.
    const enter = (event: TargetedKeyboardEvent<HTMLInputElement>) => {
        if (event.key !== 'Enter' || !words.value.trim()) return;
        event.preventDefault();
        event.currentTarget.parentElement!.querySelector<HTMLElement>('.ticked input')?.focus();
    };
    const save = thenClose(async () => {
        const added = picked.value.filter(id => !before.includes(id));
        if (added.length) await invoke('bulk_library_edit', {ids: added, action: 'collection', value: collection.id});
        for (const id of before.filter(id => !picked.value.includes(id)))
            await choose(id, ({collections}) => ({collections: collections.filter(one => one !== collection.id)}));
    });
    return (
        <>
            <input type="text" placeholder="Search" aria-label="Search" autofocus onKeyDown={enter}
                onInput={event => (words.value = event.currentTarget.value)} />
            <div class="ticked">
                {found.map(({id, title}) => (
                    <Tick key={id} isOn={picked.value.includes(id)} change={isOn => flip(id, isOn)}>{title}</Tick>
                ))}
            </div>
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" act={save}>Save</Button>
            </footer>
        </>
    );
}

export function CollectionPage() {
    const collection = collections.value.find(({id}) => id === place2.value);
    if (!collection) return (
        <Empty title="This collection is no longer here"><a class="button" href="#/">Open your library</a></Empty>
    );
    const {id, name, rules} = collection;
    const games = gamesIn(collection).sort(orders[settings.value!.sort]);
    const isShelf = settings.value!.homeShelves.includes(id);
    const shelve = () => saveSettings(({homeShelves: home}) =>
        ({homeShelves: isShelf ? home.filter(one => one !== id) : [...home, id]}));
    const chooseGames = () => ask(`Games of ${name}`, <ChooseGames collection={collection} />);
    const remove = () => confirm(
        `Delete ${name}?`, 'The games themselves stay as they are.', 'Delete', async () => {
            const turn = prepareTurn();
            await invoke('delete_collection', {id});
            turn(() => go('/collections'));
        });
    return (
        <div class="page">
            <header class="page-head">
                <h1>{name}</h1>
                <small>{count(games.length, 'game')}{rules && ', fills by itself'}</small>
                <div class="tools">
                    {!rules && games.length > 0 && <Button icon="plus" onClick={chooseGames}>Choose games</Button>}
                    {games.length > 1 && <OrderChoice />}
                    <ViewChoice />
                    <Menu label="More" icon="more" kind="plain">
                        <Button onClick={() => editCollection(collection)}>Edit…</Button>
                        <Button act={shelve}>
                            {isShelf ? 'Take off the library’s shelves' : 'Make it a shelf of the library'}
                        </Button>
                        <hr />
                        <Button kind="danger" onClick={remove}>Delete…</Button>
                    </Menu>
                </div>
            </header>
            {games.length ? <GameList isOwn items={games} read={game => game} label={name} /> : (
                <Empty title="No games here yet">
                    {rules ? (
                        <>
                            <p>Games of your library that keep its rules will stand here.</p>
                            <Button onClick={() => editCollection(collection)}>Edit its rules</Button>
                        </>
                    ) : <Button kind="primary" onClick={chooseGames}>Choose games</Button>}
                </Empty>
            )}
        </div>
    );
}
