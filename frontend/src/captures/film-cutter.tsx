import type {TargetedEvent} from 'preact';
import {useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {invoke} from '../core/api';
import type {Capture} from '../core/records';
import {count, position} from '../core/words';
import {Button} from '../parts/button';
import {Progress} from '../parts/controls';
import {play, show} from '../parts/film';
import {Exact} from '../parts/typed-fields';
import {Export} from './capture-export';
import {holds, openFilm, readPosition, type Piece} from './clips';
import {saving} from './exports';
import './film-cutter.css';

interface PieceProps {
    piece: Piece;
    at: number;
    fail: () => void;
    isPlaying?: boolean;
    playedTo?: (second: number) => void;
}

/// The web view's player often fails on a film from memory when it is to play it before it knows its length. So it is
/// asked to later.
function PlayedPiece({piece, at, fail, isPlaying = false, playedTo}: PieceProps) {
    const frame = useRef<HTMLVideoElement>(null), isReady = useSignal(false);
    useEffect(() => show(frame.current!), []);
    useEffect(() => {
        const video = frame.current!, place = at - piece.start;
        if (!isReady.value || !holds(piece, at)) return void video.pause();
        if (Math.abs(video.currentTime - place) > .4) video.currentTime = place;
        if (isPlaying) play(video);
        else video.pause();
    }, [isReady.value, at, isPlaying]);
    const tell = ({currentTarget: video}: TargetedEvent<HTMLVideoElement>) => {
        if (isPlaying && !video.seeking) playedTo?.(video.ended ? piece.end : piece.start + video.currentTime);
    };
    return (
        <video ref={frame} src={piece.address} preload="metadata" class={isReady.value ? '' : 'coming'}
            onLoadedMetadata={() => (isReady.value = true)} onTimeUpdate={tell} onEnded={tell} onError={fail} />
    );
}

interface PlaceProps {
    label: string;
    value: number;
    change: (second: number) => void;
}

/// A place in the film to type. What is none gives way to what holds.
const Place = ({label, value, change}: PlaceProps) => (
    <label>
        {label}
        <Exact label={label} value={position(value)} change={text => {
            const second = readPosition(text);
            if (second !== null) change(second);
        }} />
    </label>
);

const Slider = ({kind, label, value, most, change}: PlaceProps & {kind: string; most: number}) => (
    <input type="range" class={kind} aria-label={label} aria-valuetext={position(value)} max={most} value={value}
        autofocus={kind === 'at'} onInput={event => change(event.currentTarget.valueAsNumber)} />
);

interface CutProps {
    one: Capture;
    film: ReturnType<typeof openFilm>;
}

/// What is seen where the player is, or why nothing is.
function Screen({film, onClick}: Pick<CutProps, 'film'> & {onClick: () => void}) {
    const at = film.at.value, clip = film.played.value, stills = film.stills.value, {start, end} = film.clip.value;
    const isThere = [clip, stills.at(-1)].some(piece => holds(piece, at)), isWanted = !!film.wanted.value;
    return (
        <div class="screen">
            <div class={isThere ? '' : 'elsewhere'} onClick={onClick}>
                {stills.map(piece => <PlayedPiece key={piece.address} piece={piece} at={at} fail={film.fail} />)}
                {clip && (
                    <div hidden={!holds(clip, at)}>
                        <PlayedPiece key={clip.address} piece={clip} at={at} fail={film.fail}
                            isPlaying={film.isPlaying.value} playedTo={film.playedTo} />
                    </div>
                )}
            </div>
            {film.refusal.value ? <p role="alert">{film.refusal.value}</p> : (isWanted || !isThere) && (
                <p role="status">
                    {saving.value && !saving.value.total ? 'This comes after your export'
                        : isWanted && `Preparing ${count(end - start, 'second')} of film`}
                    {isWanted && <Button kind="quiet" onClick={film.stop}>Stop</Button>}
                    <Progress label="Preparing the film" />
                </p>
            )}
        </div>
    );
}

function Timeline({one: {seconds}, film, markers}: CutProps & {markers: number[]}) {
    const {start, end} = film.clip.value, second = Math.floor(film.at.value);
    return (
        <div class="timeline">
            {markers.map(marker => (
                <button key={marker} type="button" style={{'--at': marker / seconds}}
                    class={marker === second ? 'here' : ''} onClick={() => film.goTo(marker)}
                    data-hint={position(marker)} aria-label={`Go to the mark at ${position(marker)}`} />
            ))}
            <i />
            <Slider kind="at" label="Place in the film" value={second} most={seconds} change={film.goTo} />
            <Slider kind="start" label="Start of the clip" value={start} most={seconds} change={film.moveStart} />
            <Slider kind="end" label="End of the clip" value={end} most={seconds} change={film.moveEnd} />
        </div>
    );
}

/// A film of the player's own: he looks through it, marks places, and cuts out a clip.
export function FilmCutter({one, changed}: {one: Capture; changed: () => Promise<unknown>}) {
    const {id, gameId, seconds} = one, opened = useRef<CutProps['film']>(null), film = opened.current ??= openFilm(one);
    const markers = useSignal(one.markers), cutter = useRef<HTMLDivElement>(null);
    useEffect(() => {
        void film.look();
        return film.close;
    }, []);
    const {start, end} = film.clip.value, second = Math.floor(film.at.value);
    const isMarked = markers.value.includes(second);
    const mark = async () => {
        markers.value = await invoke('set_game_capture_marker', {gameId, id, second, marked: !isMarked});
        void changed();
    };
    const playOrPause = () => cutter.current!.querySelector<HTMLButtonElement>('.primary')!.click();
    const pressed = (event: KeyboardEvent) => {
        if (event.key !== ' ' || (event.target as Element).matches('button, [type=text]')) return;
        event.preventDefault();
        playOrPause();
    };
    return (
        <div ref={cutter} class="film-cutter" onKeyDown={pressed}
            style={{'--start': start / seconds, '--end': end / seconds}}>
            <Screen film={film} onClick={playOrPause} />
            <Timeline one={one} film={film} markers={markers.value} />
            <div class="cutting">
                <output>{position(second)} <small>of {position(seconds)}</small></output>
                <Button icon="wishlist" act={mark}>{isMarked ? 'Clear the mark' : 'Mark'}</Button>
                <Place label="Start" value={start} change={film.moveStart} />
                <Place label="End" value={end} change={film.moveEnd} />
                <Export one={one} clip={film.clip.value} makeRoom={film.stop}>Export this part…</Export>
                {film.isPlaying.value
                    ? <Button key="pause" kind="primary" icon="pause" onClick={film.pause}>Pause</Button>
                    : <Button key="play" kind="primary" icon="play" act={film.play}>Play</Button>}
            </div>
        </div>
    );
}
