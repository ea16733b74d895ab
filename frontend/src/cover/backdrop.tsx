import {pictureOf} from '../core/state';
import {draw} from './draw';
import {OwnPicture} from './own-picture';
import './backdrop.css';

interface Props {
    id: string;
    title: string;
    category: string;
}

function Drawn({title, category}: Omit<Props, 'id'>) {
    const {ground, colours, picture: inks, frame} = draw(title, category, 300, 400);
    return (
        <svg class="backdrop" viewBox={`0 0 ${frame.width} ${frame.height}`} preserveAspectRatio="xMidYMid slice"
            style={{background: ground}} aria-hidden="true">
            {inks.map((path, at) => path && <path key={at} d={path} fill={colours[at]} />)}
        </svg>
    );
}

/// Wide and quiet, behind a game's name: the player's own picture, or the one of its drawn cover.
export function Backdrop({id, ...named}: Props) {
    return (
        <OwnPicture class="backdrop" address={pictureOf(id, 'background') ?? pictureOf(id, 'hero')}>
            <Drawn {...named} />
        </OwnPicture>
    );
}
