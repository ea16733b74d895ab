import {useMemo} from 'preact/hooks';
import {drawEmblem} from './draw';
import './emblem.css';

interface Props {
    /// The title of the game whose colours it has.
    game: string;
    name: string;
    /// How far the player is on the way to it; without a share it is reached.
    share?: number;
}

/// A small round picture of its own for everything that can be achieved. Until then it has no colours, and its edge
/// tells how far the player is.
export function Emblem({game, name, share}: Props) {
    const {ground, ink, colours, picture} = useMemo(() => drawEmblem(game, name), [game, name]);
    const isReached = share === undefined;
    return (
        <span class={`emblem ${isReached ? '' : 'coming'}`} style={isReached ? {'--ink': ink} : {'--share': share}}
            aria-hidden="true">
            <svg viewBox="0 0 100 100" style={{background: ground}}>
                {picture.map((path, at) => <path key={at} d={path} fill={colours[at]} />)}
            </svg>
        </span>
    );
}
