import {signal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {invoke} from '../core/api';
import {keepEqual} from '../core/equal';
import type {Capture} from '../core/records';
import {account} from '../core/state';
import {watch} from '../core/watch';
import type {Game} from '../library/games';
import {Empty} from '../parts/controls';
import {Captures} from './captures';

interface Recordings {
    gameId: string;
    items: Capture[];
    refusal: string;
}

const known = signal<Recordings>({gameId: '', items: [], refusal: ''});

async function look(gameId: string) {
    const found: Recordings = {gameId, items: [], refusal: ''};
    try {
        found.items = (await invoke('overlay_capture_list', {gameId})).items;
    } catch (refused) {
        found.refusal = (refused as Error).message;
    }
    known.value = keepEqual(known.peek(), found);
}

/// Looks for the game's captures while its page shows. They belong to whoever is signed in.
export function useRecordings(gameId: string) {
    const isSignedIn = account.value?.phase === 'signed-in';
    useEffect(() => {
        known.value = {gameId, items: [], refusal: ''};
        return isSignedIn ? watch(5, () => look(gameId)) : undefined;
    }, [gameId, isSignedIn]);
}

export const hasRecordings = ({game}: {game: Game}) => {
    const {gameId, items, refusal} = known.value;
    return gameId === game.id && (items.length > 0 || !!refusal);
};

export function GameRecordings({game}: {game: Game}) {
    const {items, refusal} = known.value;
    if (refusal) return <Empty title={refusal} />;
    return <Captures items={items} gameId={game.id} changed={() => look(game.id)} />;
}
