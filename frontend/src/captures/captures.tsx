import type {ComponentChildren} from 'preact';
import {useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {invoke} from '../core/api';
import type {Capture, CaptureList} from '../core/records';
import {ago, clock, dayName, joined, path, position, size} from '../core/words';
import {stillOf} from './stills';
import {Button} from '../parts/button';
import {ask, confirm, prepareClose, thenClose} from '../parts/dialog';
import {Icon} from '../parts/icon';
import {attempt} from '../parts/refusal';
import './captures.css';

const kindNames: Record<Capture['kind'], string> =
    {screenshot: 'Screenshot', recording: 'Recording', replay: 'Replay'};

const madeAt = ({createdAt}: Capture) => Date.parse(createdAt);

const isFilm = ({kind}: Capture) => kind !== 'screenshot';

interface PreviewProps {
    one: Capture;
    /// Whose page it stands on; the overlay shows those of all games.
    gameId?: string;
    enlarged?: boolean;
}

interface PictureProps {
    ask: (isSeen: () => boolean) => Promise<string>;
    class?: string;
    children?: ComponentChildren;
}

/// Asked for when it comes into view.
export function Picture({ask, children, ...rest}: PictureProps) {
    const frame = useRef<HTMLSpanElement>(null), source = useSignal(''), refusal = useSignal('');
    useEffect(() => {
        let isSeen = false, isAsked = false;
        const look = async () => {
            isAsked = true;
            try {
                source.value = await ask(() => isSeen);
            } catch (refused) {
                refusal.value = (refused as Error).message;
            }
            isAsked = false;
        };
        const observer = new IntersectionObserver(entries => {
            isSeen = entries.at(-1)!.isIntersecting;
            if (isSeen && !isAsked && !source.value) void look();
        });
        observer.observe(frame.current!);
        return () => {
            isSeen = false;
            observer.disconnect();
        };
    }, []);
    return (
        <span ref={frame} class={`preview ${rest.class ?? ''}`}>
            {source.value && <img src={source.value} alt="" draggable={false} />}
            {children ?? (refusal.value && <small role="alert">{refusal.value}</small>)}
        </span>
    );
}

/// Only the player’s own program shows a whole film, and only the library cuts pictures out of one.
export function Preview({one, gameId, enlarged = false}: PreviewProps) {
    const {id} = one, about = {id, gameId, enlarged, thumbnail: !enlarged};
    if (!isFilm(one)) return <Picture ask={() => invoke('overlay_capture_preview', about)} />;
    return (
        <Picture class="film" ask={async isSeen => (gameId && one.seconds > 0 ? stillOf(one, isSeen) : '')}>
            <span>
                <Icon name="play" />
                <small>{position(one.seconds)}</small>
            </span>
        </Picture>
    );
}

/// In the player's own program.
export const openCapture = (one: Capture, gameId?: string) =>
    invoke('overlay_capture_open', {id: one.id, gameId, videos: isFilm(one)});

interface CapturesProps {
    items: Capture[];
    gameId?: string;
    /// The list is asked for again.
    changed: () => Promise<unknown>;
    /// What else can be done with one.
    more?: (one: Capture) => ComponentChildren;
    /// What shows a film, where one can be shown.
    film?: (one: Capture) => ComponentChildren;
}

/// The list is one for all games and players of this PC.
export const OlderCaptures = ({list: {limit, olderIn}}: {list: CaptureList}) => olderIn && (
    <p class="soft">
        Only the {limit} newest captures on this PC are listed. Older ones stay in {path(olderIn)}, where you can
        delete them.
    </p>
);

export function Captures({items, gameId, changed, more, film}: CapturesProps) {
    const remove = (one: Capture) => () => {
        const leave = prepareClose();
        confirm(`Delete this ${one.kind}?`, 'It is deleted from this computer for good.', 'Delete', async () => {
            await invoke('overlay_capture_delete', {id: one.id, gameId, videos: isFilm(one)});
            leave();
            await changed();
        });
    };
    const open = (one: Capture) => thenClose(() => openCapture(one, gameId));
    /// Whoever presses a film's picture wants to see the film.
    const large = (one: Capture) => {
        const preview = <Preview one={one} gameId={gameId} enlarged />;
        return !isFilm(one) ? preview : (
            <button type="button" aria-label="Open" onClick={event => attempt(event.currentTarget, open(one))}>
                {preview}
            </button>
        );
    };
    const show = (one: Capture) => () => ask(joined(', ', one.title, ago(madeAt(one))), (
        <div class="large-capture">
            {film && one.seconds > 0 ? film(one) : large(one)}
            <footer>
                <small>{size(one.bytes)}</small>
                <Button kind="danger" icon="trash" onClick={remove(one)}>Delete…</Button>
                <Button icon="external" act={open(one)}>Open</Button>
                {more?.(one)}
            </footer>
        </div>
    ));
    return (
        <ul class="captures">
            {items.map(one => (
                <li key={one.id}>
                    <button type="button" onClick={show(one)} aria-label={gameId && joined(', ', kindNames[one.kind],
                        isFilm(one) && position(one.seconds), ago(madeAt(one)))}>
                        <Preview one={one} gameId={gameId} />
                        {!gameId && <strong dir="auto">{kindNames[one.kind]}, {clock(madeAt(one))}</strong>}
                        <small>{gameId ? ago(madeAt(one)) : `${dayName(madeAt(one))}, ${one.title}`}</small>
                    </button>
                </li>
            ))}
        </ul>
    );
}
