import {signal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {invoke} from '../core/api';
import {keepEqual} from '../core/equal';
import type {CaptureList} from '../core/records';
import {path} from '../core/route';
import {account} from '../core/state';
import {watch} from '../core/watch';
import type {Game} from '../library/games';
import {Empty} from '../parts/controls';
import {Export, ExportProgress} from './capture-export';
import {Captures, OlderCaptures} from './captures';
import {FilmCutter} from './film-cutter';

interface Recordings extends CaptureList {
    gameId: string;
    refusal: string;
}

const nothing = {items: [], limit: 0, refusal: ''};
const known = signal<Recordings>({gameId: '', ...nothing});

async function look(gameId: string) {
    let found: Recordings = {gameId, ...nothing};
    try {
        const lists = await Promise.all([true, false].map(videos => invoke('overlay_capture_list', {gameId, videos})));
        const items = lists.flatMap(({items}) => items)
            .sort((one, other) => Date.parse(other.createdAt) - Date.parse(one.createdAt));
        found = {...found, ...lists[0], items};
    } catch (refused) {
        found.refusal = (refused as Error).message;
    }
    if (known.peek().gameId === gameId) known.value = keepEqual(known.peek(), found);
}

/// Looks for the game's captures while its page shows. They belong to whoever is signed in.
export function useRecordings(gameId: string) {
    const isSignedIn = account.value?.phase === 'signed-in';
    useEffect(() => {
        known.value = {gameId, ...nothing};
        return isSignedIn ? watch(5, () => look(gameId)) : undefined;
    }, [gameId, isSignedIn]);
}

/// Told of the game whose page shows.
export const hasCaptures = (gameId: string) => known.value.gameId === gameId && known.value.items.length > 0;

/// Whoever deletes the last one stays.
export const hasRecordings = ({game}: {game: Game}) => {
    const {gameId, refusal} = known.value;
    return path.value === `/game/${game.id}/recordings` || hasCaptures(game.id) || gameId === game.id && !!refusal;
};

export function GameRecordings({game}: {game: Game}) {
    const {items, refusal} = known.value, changed = () => look(game.id);
    if (refusal) return <Empty title={refusal} />;
    if (!items.length) {
        return (
            <Empty title={known.value.olderIn ? 'Nothing captured lately' : 'Nothing captured yet'}>
                <OlderCaptures list={known.value} />
                <p>
                    With the overlay switched on, F12 takes a screenshot while you play. Recordings and replays begin on
                    the overlay’s Captures tab.
                </p>
                <a class="button" href="#/settings">Open the settings</a>
            </Empty>
        );
    }
    return (
        <>
            <ExportProgress />
            <OlderCaptures list={known.value} />
            <Captures items={items} gameId={game.id} changed={changed}
                film={one => <FilmCutter one={one} changed={changed} />}
                more={one => <><ExportProgress /><Export one={one}>Export…</Export></>} />
        </>
    );
}
