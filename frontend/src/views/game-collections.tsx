import {choicesOf, choose, collections} from '../core/state';
import type {Game} from '../library/games';
import {Button} from '../parts/button';
import {Tick} from '../parts/controls';
import {ask, closeDialog} from '../parts/dialog';
import {newCollectionWith} from './collection-form';

/// The collections that a game may be put into; those with rules fill by themselves.
export function GameCollections({game: {id}}: {game: Game}) {
    const inside = choicesOf(id).collections;
    const flip = (collection: string, isOn: boolean) => choose(id, ({collections}) => {
        const others = collections.filter(one => one !== collection);
        return {collections: isOn ? [...others, collection] : others};
    });
    return (
        <>
            {collections.value.filter(({rules}) => !rules).map(({id: collection, name}) => (
                <Tick key={collection} isOn={inside.includes(collection)} change={isOn => flip(collection, isOn)}>
                    {name}
                </Tick>
            ))}
            <div class="buttons">
                <Button icon="plus" onClick={() => newCollectionWith(id)}>New collection</Button>
            </div>
        </>
    );
}

export const chooseCollections = (game: Game) => ask(`Collections with ${game.title}`, (
    <>
        <GameCollections game={game} />
        <footer><Button kind="primary" onClick={closeDialog}>Done</Button></footer>
    </>
));
