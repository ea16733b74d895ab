import {useSignal} from '@preact/signals';
import {useEffect, useMemo, useRef} from 'preact/hooks';
import {mediaSource} from '../core/api';
import {Button} from './button';
import './film.css';

/// Addresses are those of the program's media schemes.
interface FilmProps {
    /// Another one is taken at the next try only.
    address: string;
    poster: string;
    label: string;
    tracks?: {address: string; language: string; label: string}[];
    /// Why it does not come, when that is known.
    warning?: string | null;
}

/// One that is closed just then does not play, which is no fault.
export const play = (video: HTMLVideoElement) => void video.play().catch(() => {});

/// How long the core waits for a piece of a film.
const patience = 40_000;
const restIsMissing = 'The rest of this video does not come.';
const unplayable = 'This video cannot be played on this computer.';

/// The web view's player now and then stands still after a jump, though all it needs is there. A short pause wakes it.
/// It may also stand still for long, without an error, when a piece did not come. `tell` hears what is wrong, and when
/// it goes on.
function keepGoing(video: HTMLVideoElement, tell: (problem: string) => void): () => void {
    let last = -1, since = 0, moved = performance.now();
    const look = setInterval(() => {
        const now = performance.now(), hasMoved = video.currentTime !== last;
        if (video.paused || video.ended || hasMoved) moved = now;
        if (video.error) return;
        if (now - moved > patience) tell(restIsMissing);
        else if (hasMoved) tell('');
        if (video.paused || video.seeking || video.ended || hasMoved) {
            last = video.currentTime;
            since = now;
        } else if (now - since > 400) {
            video.pause();
            play(video);
            since = now;
        }
    }, 100);
    return () => clearInterval(look);
}

/// Why the player gave up. It does not tell, but the program's own answer does.
async function reasonOf(address: string, hasPlayed: boolean): Promise<string> {
    const answer = await fetch(mediaSource(address), {method: 'HEAD'}).catch(() => null);
    if (answer?.ok) return hasPlayed ? restIsMissing : unplayable;
    return answer && [403, 404].includes(answer.status) ? 'This video is not there any more.'
        : 'This video cannot be reached just now.';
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

export const playOrPause = (video: HTMLVideoElement) => (video.paused ? play(video) : video.pause());

/// For a video that leaves the page: its player would stay, with its memory, threads and place at the sound server.
export function letGo(video: HTMLVideoElement) {
    video.removeAttribute('src');
    video.load();
}

let shown = 0;

/// For a video of the page, as soon as it is there. The answer lets go of it. One whose dialog has to wait, as when its
/// player signs out, is not heard behind what shows then.
export function show(video: HTMLVideoElement): () => void {
    const dialog = video.closest('dialog'), rest = () => video.pause();
    dialog?.addEventListener('close', rest);
    window.__tolvu?.showsFilms?.(++shown);
    return () => {
        dialog?.removeEventListener('close', rest);
        letGo(video);
        window.__tolvu?.showsFilms?.(--shown);
    };
}

/// Plays at once. While it has the focus, the arrow keys jump and the space bar pauses.
export function Film({address, poster, label, tracks, warning}: FilmProps) {
    const frame = useRef<HTMLVideoElement>(null), problem = useSignal(''), tries = useSignal(0), place = useRef(0);
    const asked = useMemo(() => address, [tries.value]);
    useEffect(() => {
        const video = frame.current!, leave = show(video), ended = new AbortController();
        const rest = keepGoing(video, text => (problem.value = text));
        let hasBegunAgain = false;
        const fail = async () => {
            const reason = await reasonOf(asked, video.currentTime > 0);
            if (ended.signal.aborted) return;
            if (reason !== unplayable || hasBegunAgain) return void (problem.value = reason);
            hasBegunAgain = true;                             // a piece that got lost on the way looks the same
            video.load();
            play(video);
        };
        video.addEventListener('error', fail, ended);
        if (tries.value > 0) {
            video.currentTime = place.current;
            video.focus();
        }
        play(video);
        addCaptions(video, tracks, ended.signal).catch(() => {});
        return () => {
            rest();
            ended.abort();
            leave();
        };
    }, [tries.value]);
    const pressed = (event: KeyboardEvent & {currentTarget: HTMLVideoElement}) => {
        const {key, currentTarget: video} = event;
        if (key === 'ArrowLeft') video.currentTime -= 5;
        if (key === 'ArrowRight') video.currentTime += 5;
        if (key !== ' ') return;
        event.preventDefault();
        playOrPause(video);
    };
    const tryAgain = () => {
        place.current = frame.current!.currentTime;
        problem.value = '';
        ++tries.value;
    };
    return (
        <>
            <video key={tries.value} ref={frame} src={mediaSource(asked, true)} poster={poster && mediaSource(poster)}
                preload="none" controls aria-label={label} onKeyDown={pressed} />
            {problem.value && (
                <p role="alert">
                    {warning ?? problem}{' '}
                    <Button onClick={tryAgain}>Try again</Button>
                </p>
            )}
        </>
    );
}
