import {pictures} from '../core/state';
import {draw} from './draw';

function Drawn({title, category}: {title: string; category: string}) {
    const {ground, ink, colours, picture, frame, lines, stretch, left, top} = draw(title, category, 300, 400);
    return (
        <svg class="cover" viewBox="0 0 300 400" style={{background: ground}} aria-hidden="true">
            <svg {...frame}>{picture.map((path, at) => path && <path key={at} d={path} fill={colours[at]} />)}</svg>
            <g fill={ink} style={{fontStretch: `${stretch}%`}}>
                {lines.map(({text, size, width, baseline}) => (
                    <text key={baseline} x={left} y={top + baseline} font-size={size} textLength={width}
                        lengthAdjust="spacingAndGlyphs">{text}</text>
                ))}
            </g>
        </svg>
    );
}

interface Props {
    id: string;
    title: string;
    category: string;
}

/// The player's own picture, or one drawn from the title.
export function Cover({id, title, category}: Props) {
    const picture = pictures.value[id]?.card;
    return picture ? <img class="cover" src={picture} alt="" decoding="async" />
        : <Drawn title={title} category={category} />;
}
