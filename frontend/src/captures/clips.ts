// Films of the player's own: looked at wherever he points to, and cut in whole seconds.
import {signal, type Signal} from '@preact/signals';
import {invoke, type Refusal} from '../core/api';
import {queue} from '../core/queue';
import type {Capture, ClipRange} from '../core/records';

const longestClip = 120;

/// One end goes where the player moves it. The other follows where the clip would be empty or too long.
export function moveStart({end}: ClipRange, to: number, seconds: number): ClipRange {
    const start = Math.max(0, Math.min(to, seconds - 1));
    return {start, end: Math.max(start + 1, Math.min(end, start + longestClip))};
}

export function moveEnd({start}: ClipRange, to: number, seconds: number): ClipRange {
    const end = Math.max(1, Math.min(to, seconds));
    return {start: Math.min(end - 1, Math.max(start, end - longestClip)), end};
}

/// The second that the player typed as "1:05" or "65".
export function readPosition(text: string): number | null {
    if (!/^\s*\d{1,5}(:[0-5]?\d){0,2}\s*$/.test(text)) return null;
    return text.split(':').reduce((sum, part) => sum * 60 + Number(part), 0);
}

/// The core makes one clip at a time.
export const inTurn = queue();

/// The recorder cuts films as well, and only the overlay installs it.
export function withAdvice(refused: unknown) {
    const refusal = refused as Refusal, place = 'on the overlay’s Captures tab, while you play.';
    if (refusal.code === 'no_recorder')
        refusal.message = `The recorder has to be installed first: ${place}`;
    else if (refusal.code === 'damaged_recorder')
        refusal.message = `The recorder has to be installed again: “Repair the recorder” ${place}`;
    return refusal;
}

/// A part of a film that is there to be played.
export interface Piece extends ClipRange {
    address: string;
}

export const holds = (piece: Piece | null | undefined, second: number) =>
    !!piece && second >= piece.start && second < piece.end;

/// How many the player looks through.
export const openFilms = signal(0);

/// What is cut out at first, the last half minute: a replay is saved when something has happened.
export const firstClip = (seconds: number): ClipRange => ({start: Math.max(0, seconds - 30), end: seconds});

const forget = (pieces: (Piece | null)[]) => pieces.forEach(one => one && URL.revokeObjectURL(one.address));

/// The core gives no film as a whole. Nobody hears of a part that is not wanted any more.
const prepare = ({id, gameId}: Capture, range: ClipRange, isWanted: () => boolean) => inTurn(async () => {
    if (!isWanted()) return null;
    try {
        const bytes = await invoke('preview_game_capture_clip', {gameId, id, clip: range});
        return isWanted() ? {...range, address: URL.createObjectURL(new Blob([bytes], {type: 'video/mp4'}))} : null;
    } catch (refused) {
        if (isWanted()) throw withAdvice(refused);
        return null;
    }
});

/// Where the player only looks, a second of the film is asked for.
function lookAround(film: Capture, at: Signal<number>, isSeen: () => boolean) {
    /// The newest still lies above the one before it, which is seen until it has come.
    const stills = signal<Piece[]>([]), refusal = signal('');
    let isClosed = false, isLooking = false;

    /// Asks until the player stays where he is. What he passes meanwhile is left out.
    const look = async () => {
        refusal.value = '';
        if (isLooking) return;
        isLooking = true;
        try {
            while (!isClosed && !isSeen() && !holds(stills.value.at(-1), at.value)) {
                const start = Math.floor(at.value);
                const still = await prepare(film, {start, end: start + 1}, () => !isClosed);
                if (!still) break;
                forget(stills.value.slice(0, -1));
                stills.value = [...stills.value.slice(-1), still];
            }
        } catch (refused) {
            refusal.value = (refused as Error).message;
        }
        isLooking = false;
    };
    const close = () => {
        isClosed = true;
        forget(stills.value);
    };
    return {stills, refusal, look, close};
}

/// The clip is asked for as a whole when he wants to see it play.
function playClip(film: Capture, at: Signal<number>, clip: Signal<ClipRange>) {
    const played = signal<Piece | null>(null), isPlaying = signal(false);
    /// The one that he waits for.
    const wanted = signal<ClipRange | null>(null);

    /// A long clip takes half a minute, in which nothing else could be seen.
    const stop = () => {
        if (!wanted.value) return;
        wanted.value = null;
        void invoke('end_operation', {name: film.id}).catch(() => {});     // nobody waits for it any more
    };
    const play = async () => {
        const {start, end} = clip.value, before = played.value;
        if (!before || before.start > start || before.end < end) {
            const range = wanted.value = {start, end}, isWanted = () => wanted.value === range;
            const piece = await prepare(film, range, isWanted).finally(() => isWanted() && (wanted.value = null));
            if (!piece) return;
            forget([before]);
            played.value = piece;
            at.value = start;
        }
        if (at.value < start || at.value >= end) at.value = start;
        isPlaying.value = true;
    };
    /// By the player of the clip. At its end it is ready to begin again.
    const playedTo = (second: number) => {
        isPlaying.value = second < clip.value.end;
        at.value = isPlaying.value ? second : clip.value.start;
    };
    const close = () => {
        stop();
        forget([played.value]);
    };
    return {played, isPlaying, wanted, play, stop, playedTo, close};
}

/// A film that the player looks through, and the clip that he cuts out of it.
export function openFilm(film: Capture) {
    const {seconds} = film, clip = signal(firstClip(seconds)), at = signal(clip.value.start);
    const {close: closeClip, ...playing} = playClip(film, at, clip), {played, isPlaying, stop} = playing;
    const {close: closeStills, ...looking} = lookAround(film, at, () => holds(played.value, at.value));
    ++openFilms.value;

    const goTo = (second: number) => {
        stop();
        isPlaying.value = false;
        at.value = Math.max(0, Math.min(second, seconds - 1));
        return looking.look();
    };
    return {
        at, clip, ...playing, ...looking, goTo,
        pause: () => void (isPlaying.value = false),
        fail: () => {
            isPlaying.value = false;
            looking.refusal.value = 'This video cannot be played on this computer.';
        },
        moveStart: (to: number) => {
            clip.value = moveStart(clip.value, to, seconds);
            return goTo(clip.value.start);
        },
        moveEnd: (to: number) => {
            clip.value = moveEnd(clip.value, to, seconds);
            return goTo(clip.value.end - 1);
        },
        close: () => {
            --openFilms.value;
            closeClip();
            closeStills();
        },
    };
}
