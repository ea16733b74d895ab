import {useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {mediaSource} from '../core/api';
import {Button} from './button';

/// Addresses are those of the program's media schemes.
interface FilmProps {
    address: string;
    poster: string;
    label: string;
    tracks?: {address: string; language: string; label: string}[];
    /// Why it does not come, when that is known.
    warning?: string | null;
}

/// The web view's player now and then stands still after a jump, though all it needs is there. A short pause wakes it.
function keepGoing(video: HTMLVideoElement): () => void {
    let last = -1, since = 0;
    const look = setInterval(() => {
        if (video.paused || video.seeking || video.ended || video.currentTime !== last) {
            last = video.currentTime;
            since = performance.now();
        } else if (performance.now() - since > 400) {
            video.pause();
            void video.play();
            since = performance.now();
        }
    }, 100);
    return () => clearInterval(look);
}

/// The player cannot fetch captions by the program's own scheme, but reads them from memory.
async function addCaptions(video: HTMLVideoElement, tracks: FilmProps['tracks'] = [], ended: AbortSignal) {
    for (const {address, language, label} of tracks) {
        const answer = await fetch(mediaSource(address), {signal: ended});
        if (!answer.ok) continue;
        const text = URL.createObjectURL(await answer.blob()), track = document.createElement('track');
        ended.addEventListener('abort', () => URL.revokeObjectURL(text));
        Object.assign(track, {kind: 'captions', srclang: language, label, src: text});
        video.append(track);
        track.track.mode = video.textTracks.length === 1 ? 'showing' : 'disabled';
    }
}

export const playOrPause = (video: HTMLVideoElement) => (video.paused ? void video.play() : video.pause());

/// Plays at once. While it has the focus, the arrow keys jump and the space bar pauses.
export function Film({address, poster, label, tracks, warning}: FilmProps) {
    const frame = useRef<HTMLVideoElement>(null), hasFailed = useSignal(false);
    useEffect(() => {
        const video = frame.current!, ended = new AbortController(), rest = keepGoing(video);
        void video.play().catch(() => {});
        addCaptions(video, tracks, ended.signal).catch(() => {});
        return () => {
            rest();
            ended.abort();
            video.removeAttribute('src');                       // or the player goes on loading
            video.load();
        };
    }, []);
    const pressed = (event: KeyboardEvent & {currentTarget: HTMLVideoElement}) => {
        const {key, currentTarget: video} = event;
        if (key === 'ArrowLeft') video.currentTime -= 5;
        if (key === 'ArrowRight') video.currentTime += 5;
        if (key !== ' ') return;
        event.preventDefault();
        playOrPause(video);
    };
    const goOn = () => {
        const video = frame.current!, place = video.currentTime;
        hasFailed.value = false;
        video.addEventListener('loadedmetadata', () => (video.currentTime = place), {once: true});
        video.load();
        void video.play().catch(() => {});
        video.focus();
    };
    return (
        <>
            <video ref={frame} src={mediaSource(address, true)} poster={poster && mediaSource(poster)} preload="none" controls
                aria-label={label} onKeyDown={pressed} onError={() => (hasFailed.value = true)} />
            {hasFailed.value && (
                <p role="alert">
                    {warning ?? 'This video cannot be played on this computer.'}
                    <Button onClick={goOn}>Try again</Button>
                </p>
            )}
        </>
    );
}
