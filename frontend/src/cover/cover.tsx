import {useSignal} from '@preact/signals';
import type {ArtworkRole} from '../core/records';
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
    /// A picture among the program's own files.
    image?: string;
    role?: ArtworkRole;
}

/// The player's own picture, else the catalogue's, else one drawn from the title. Never a broken one.
export function Cover({id, title, category, image, role = 'card'}: Props) {
    const broken = useSignal('');
    const source = pictures.value[id]?.[role] ?? (image && `/${image.replace(/^\//, '')}`);
    if (!source || broken.value === source) return <Drawn title={title} category={category} />;
    return <img class="cover" src={source} alt="" decoding="async" onError={() => (broken.value = source)} />;
}
