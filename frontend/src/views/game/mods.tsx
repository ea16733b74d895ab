import {AtRest, GreyUntil} from '../../game-parts/at-rest';
import type {Game} from '../../library/games';
import {modsFor} from '../../library/mods';
import {openmw} from '../../library/openmw';
import {gameWithPacks, installedPacks} from '../../library/workshop';
import {LoadOrder} from './load-order';
import {OpenmwProfiles} from './openmw-profiles';
import {AddOns} from './openttd-add-ons';
import {ReviewedMods} from './reviewed-mods';
import {WorkshopPacks} from './workshop-packs';

const hasAddOns = ({id, entry}: Game) => id === 'openttd' && !!entry?.managed;

export const hasMods = ({game}: {game: Game}) =>
    [gameWithPacks, openmw].includes(game.id) || hasAddOns(game) || modsFor(game.id).length > 0;

/// Whatever the game takes, each in a section of its own.
export function GameMods({game}: {game: Game}) {
    if (game.id === openmw) return <OpenmwProfiles game={game} />;
    if (game.id !== gameWithPacks) {
        return (
            <div class="sheet">
                <GreyUntil gameId={game.id} />
                {hasAddOns(game) ? <AtRest gameId={game.id}><AddOns game={game} /></AtRest>
                    : <ReviewedMods game={game} />}
            </div>
        );
    }
    return (
        <div class="columns">
            <div>
                <GreyUntil gameId={game.id} />
                <ReviewedMods game={game} />
                <WorkshopPacks game={game} />
            </div>
            <div>{installedPacks.value && <AtRest gameId={game.id}><LoadOrder /></AtRest>}</div>
        </div>
    );
}
