// What developers tell of a release, and people of anything.
import type {ComponentChildren} from 'preact';
import {useSignal} from '@preact/signals';
import {useMemo} from 'preact/hooks';
import {directionOf} from '../core/words';
import {Button} from './button';
import {Outward} from './links';
import {blocksOf, piecesOf, type Block} from './marked-up';
import './marked-text.css';

const inline = (text: string): ComponentChildren[] => piecesOf(text).map(piece => {
    if (typeof piece === 'string') return piece;
    if (piece.kind === 'link') return <Outward to={piece.to}>{piece.text}</Outward>;
    return piece.kind === 'code' ? <code>{piece.text}</code> : <strong>{piece.text}</strong>;
});

/// Its dots stand where its first letter runs from; addresses do not count. The view would tell that as well, but looks
/// for a letter through the whole list again with each item that comes.
const directionOfList = (items: string[]) => directionOf(items.join(' ').replace(/https?:\/\/[^\s<>)]+/g, ''));

function draw(block: Block) {
    switch (block.kind) {
        case 'heading': return <h3>{inline(block.text)}</h3>;
        case 'text': return <p>{inline(block.text)}</p>;
        case 'code': return <pre>{block.text}</pre>;
        case 'list': {
            const {items, first} = block, dir = directionOfList(items);
            const shown = items.map(item => <li><span>{inline(item)}</span></li>);
            return first === undefined ? <ul dir={dir}>{shown}</ul> : <ol dir={dir} start={first}>{shown}</ol>;
        }
    }
}

/// Ends with a line, where that is near.
function beginning(text: string, most: number) {
    if (text.length <= most) return text;
    const end = text.lastIndexOf('\n', most);
    return text.slice(0, end > most - 1000 ? end : most);
}

interface Props {
    text: string;
    hasTags?: boolean;
    /// So many characters come at once. Of a longer text the window would be busy with parts that nobody may come to.
    atOnce?: number;
}

/// How far the player has read on in a text, for when they come back to it.
const readTo = new Map<string, number>();

/// A text is read when it comes, not at each drawing of its page.
export function MarkedText({text, hasTags, atOnce = 30_000}: Props) {
    const most = useSignal(readTo.get(text) ?? atOnce), now = most.value;
    const readOn = () => void readTo.set(text, most.value += 30_000);
    return useMemo(() => (
        <div class="marked-text">
            {blocksOf(beginning(text, now), hasTags).map(draw)}
            {text.length > now && (
                <div class="buttons"><Button onClick={readOn}>Read on</Button></div>
            )}
        </div>
    ), [text, hasTags, now]);
}
