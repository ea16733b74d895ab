import {computed} from '@preact/signals';
import {choicesOf, choose, collections} from '../../core/state';
import type {Game} from '../../library/games';
import {Button} from '../../parts/button';
import {Tick} from '../../parts/controls';
import {ask, closeDialog} from '../../parts/dialog';
import {newCollectionWith} from '../collection-form';

/// Those that a game may be put into; others fill by themselves.
const byHand = computed(() => collections.value.filter(({rules}) => !rules));

export function GameCollections({game: {id}}: {game: Game}) {
    const inside = choicesOf(id).collections;
    const flip = (collection: string, isOn: boolean) => choose(id, ({collections}) => {
        const others = collections.filter(one => one !== collection);
        return {collections: isOn ? [...others, collection] : others};
    });
    return (
        <>
            {byHand.value.map(({id: collection, name}) => (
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

export function chooseCollections(game: Game) {
    if (!byHand.value.length) return newCollectionWith(game.id);
    ask(`Collections with ${game.title}`, (
        <>
            <GameCollections game={game} />
            <footer><Button kind="primary" onClick={closeDialog}>Done</Button></footer>
        </>
    ));
}
