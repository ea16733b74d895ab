import {pictures} from '../core/state';
import {draw} from './draw';
import './backdrop.css';

/// Wide and quiet, behind a game's name: the player's own picture, or the one of its drawn cover.
export function Backdrop({id, title, category}: {id: string; title: string; category: string}) {
    const own = pictures.value[id], picture = own?.background ?? own?.hero;
    if (picture) return <img class="backdrop" src={picture} alt="" decoding="async" />;
    const {ground, colours, picture: inks, frame} = draw(title, category, 300, 400);
    return (
        <svg class="backdrop" viewBox={`0 0 ${frame.width} ${frame.height}`} preserveAspectRatio="xMidYMid slice"
            style={{background: ground}} aria-hidden="true">
            {inks.map((path, at) => path && <path key={at} d={path} fill={colours[at]} />)}
        </svg>
    );
}
