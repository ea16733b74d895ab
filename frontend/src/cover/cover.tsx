import {useLayoutEffect, useRef} from 'preact/hooks';
import {pictureOf} from '../core/state';
import {draw} from './draw';
import {OwnPicture} from './own-picture';
import './cover.css';

/// The drawing's own measure; it is scaled to the room that the cover has.
const width = 300, height = 400;

function paint(canvas: HTMLCanvasElement, title: string, category: string, shown: number) {
    const {ground, ink, colours, picture, frame, lines, cut, direction, left, top} =
        draw(title, category, width, height);
    const larger = Math.max(1, outerWidth / innerWidth);      // with larger text, which devicePixelRatio leaves out
    const scale = (shown * devicePixelRatio * larger) / width;
    canvas.width = Math.round(width * scale);
    canvas.height = Math.round(height * scale);
    const on = canvas.getContext('2d', {alpha: false})!;
    on.scale(scale, scale);
    on.fillStyle = ground;
    on.fillRect(0, 0, width, height);
    on.save();
    on.translate(frame.x, frame.y);
    on.beginPath();
    on.rect(0, 0, frame.width, frame.height);
    on.clip();
    picture.forEach((path, at) => {
        on.fillStyle = colours[at];
        on.fill(new Path2D(path));
    });
    on.restore();
    on.fillStyle = ink;
    on.direction = direction;
    on.textAlign = 'left';
    on.font = `${cut} 800 100px Archivo`;              // one size for all lines: making a font of each takes long
    for (const {text, size, width, baseline} of lines) {
        on.save();
        on.translate(left, top + baseline);
        on.scale(width / on.measureText(text).width, size / 100);
        on.fillText(text, 0, 0);
        on.restore();
    }
}

const titles = new WeakMap<Element, {title: string; category: string}>();
/// Covers to paint, with the width they have. In a quick scroll most are gone again before their turn comes.
const waiting = new Map<HTMLCanvasElement, number>();
const timeForOneFrame = 5;
/// When covers came last, and whether others came just before: then a list rushes by, and painting waits.
let cameAt = 0, isRush = false;

function paintSome() {
    const now = performance.now(), end = now + timeForOneFrame;
    if (isRush && now < cameAt + 40) return void requestAnimationFrame(paintSome);
    for (const [canvas, shown] of waiting) {
        waiting.delete(canvas);
        const what = titles.get(canvas)!;
        if (canvas.isConnected) paint(canvas, what.title, what.category, shown);
        if (performance.now() > end) break;
    }
    if (waiting.size) requestAnimationFrame(paintSome);
}

const lettersReady = document.fonts.load('800 20px Archivo');

/// Tells the size of each new cover before it is first shown, and again when it changes.
const sizes = new ResizeObserver(async changes => {
    if (!document.fonts.check('800 20px Archivo')) await lettersReady;
    const isIdle = !waiting.size, now = performance.now();
    isRush = now < cameAt + 40;
    cameAt = now;
    for (const {target, contentRect} of changes)
        if (contentRect.width) waiting.set(target as HTMLCanvasElement, contentRect.width);
    if (isIdle) paintSome();
});

function Drawn({title, category}: {title: string; category: string}) {
    const canvas = useRef<HTMLCanvasElement>(null);
    useLayoutEffect(() => {
        const shown = canvas.current!;
        titles.set(shown, {title, category});
        sizes.observe(shown);
        return () => sizes.unobserve(shown);
    }, [title, category]);
    return <canvas ref={canvas} class="cover" aria-hidden="true" />;
}

interface Props {
    id: string;
    title: string;
    category: string;
}

/// The player's own picture, or one drawn from the title.
export function Cover({id, title, category}: Props) {
    return (
        <OwnPicture class="cover" address={pictureOf(id, 'cover')}>
            <Drawn title={title} category={category} />
        </OwnPicture>
    );
}
