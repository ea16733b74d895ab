// Films of the player's own: looked at wherever he points to, and cut in whole seconds.
import {signal} from '@preact/signals';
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

/// The core gives no film as a whole. Where the player only looks, a second of it is asked for; the clip, when he wants
/// to see it play.
export function openFilm({id, gameId, seconds}: Capture) {
    const clip = signal(firstClip(seconds)), at = signal(clip.value.start);
    /// The newest still lies above the one before it, which is seen until it has come.
    const played = signal<Piece | null>(null), stills = signal<Piece[]>([]);
    const isPlaying = signal(false), refusal = signal('');
    /// The clip that the player waits for.
    const wanted = signal<ClipRange | null>(null);
    let isClosed = false, isLooking = false;
    ++openFilms.value;

    const forget = (...pieces: (Piece | null)[]) => pieces.forEach(one => one && URL.revokeObjectURL(one.address));
    const prepare = (range: ClipRange, isWanted = () => !isClosed) => inTurn(async () => {
        if (!isWanted()) return null;
        try {
            const bytes = await invoke('preview_game_capture_clip', {gameId, id, clip: range});
            return isWanted() ? {...range, address: URL.createObjectURL(new Blob([bytes], {type: 'video/mp4'}))} : null;
        } catch (refused) {
            if (isWanted()) throw withAdvice(refused);
            return null;
        }
    });
    /// A long clip takes half a minute, in which nothing else could be seen.
    const stop = () => {
        if (!wanted.value) return;
        wanted.value = null;
        void invoke('cancel_library_move', {gameId: id}).catch(() => {});      // it may be there by now
    };

    /// Asks until the player stays where he is. What he passes meanwhile is left out.
    const look = async () => {
        refusal.value = '';
        if (isLooking) return;
        isLooking = true;
        try {
            while (!isClosed && !holds(played.value, at.value) && !holds(stills.value.at(-1), at.value)) {
                const start = Math.floor(at.value), still = await prepare({start, end: start + 1});
                if (!still) break;
                forget(...stills.value.slice(0, -1));
                stills.value = [...stills.value.slice(-1), still];
            }
        } catch (refused) {
            refusal.value = (refused as Error).message;
        }
        isLooking = false;
    };
    const goTo = (second: number) => {
        stop();
        isPlaying.value = false;
        at.value = Math.max(0, Math.min(second, seconds - 1));
        return look();
    };
    const play = async () => {
        const {start, end} = clip.value, before = played.value;
        if (!before || before.start > start || before.end < end) {
            const range = wanted.value = {start, end}, isWanted = () => wanted.value === range;
            const piece = await prepare(range, isWanted).finally(() => isWanted() && (wanted.value = null));
            if (!piece) return;
            forget(before);
            played.value = piece;
            at.value = start;
        }
        if (at.value < start || at.value >= end) at.value = start;
        isPlaying.value = true;
    };
    return {
        at, clip, played, stills, isPlaying, wanted, refusal, look, goTo, play, stop,
        pause: () => void (isPlaying.value = false),
        fail: () => {
            isPlaying.value = false;
            refusal.value = 'This video cannot be played on this computer.';
        },
        /// By the player of the clip. At its end it is ready to begin again.
        playedTo: (second: number) => {
            isPlaying.value = second < clip.value.end;
            at.value = isPlaying.value ? second : clip.value.start;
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
            isClosed = true;
            --openFilms.value;
            stop();
            forget(played.value, ...stills.value);
        },
    };
}
