import {gameWithPacks, installedPacks} from '../library/workshop';
import type {Game} from '../library/games';
import {LoadOrder} from './load-order';
import {ReviewedMods} from './reviewed-mods';
import {WorkshopPacks} from './workshop-packs';

export const hasMods = ({game}: {game: Game}) => game.id === gameWithPacks;

/// Whatever the game takes, each in a section of its own.
export function GameMods({game}: {game: Game}) {
    return (
        <div class="columns">
            <div>
                <ReviewedMods game={game} />
                <WorkshopPacks game={game} />
            </div>
            <div>{installedPacks.value && <LoadOrder />}</div>
        </div>
    );
}
