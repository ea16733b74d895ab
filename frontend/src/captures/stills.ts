// A picture of each film, for lists. They are made one by one, while no game runs and the player looks through no film.
import {computed, effect} from '@preact/signals';
import {invoke} from '../core/api';
import {queue} from '../core/queue';
import type {Capture} from '../core/records';
import {running} from '../core/state';
import {letGo} from '../parts/film';
import {inTurn, openFilms} from './clips';

const made = new Map<string, string>(), oneByOne = queue();
const mayMake = computed(() => openFilms.value === 0 && running.value.length === 0);
const untilMayMake = () => new Promise<void>(done => {
    const end = effect(() => void (mayMake.value && queueMicrotask(() => (end(), done()))));
});

let making = '';
effect(() => {
    if (!mayMake.value && making) void invoke('end_operation', {name: making}).catch(() => {});
});

/// The web view's player may also stand still for good, without an error.
const hasPicture = (video: HTMLVideoElement) => new Promise((done, fail) => {
    const giveUp = () => fail(new Error('This film has no picture.'));
    video.addEventListener('loadeddata', done);
    video.addEventListener('error', giveUp);
    setTimeout(giveUp, 5000);
});

async function firstPicture(film: ArrayBuffer): Promise<string> {
    const video = document.createElement('video'), address = URL.createObjectURL(new Blob([film], {type: 'video/mp4'}));
    Object.assign(video, {muted: true, preload: 'auto', src: address});
    try {
        await hasPicture(video);
        const canvas = document.createElement('canvas');
        canvas.width = 384;
        canvas.height = 384 * video.videoHeight / video.videoWidth;
        canvas.getContext('2d')!.drawImage(video, 0, 0, canvas.width, canvas.height);
        return canvas.toDataURL('image/jpeg', .8);
    } finally {
        letGo(video);
        URL.revokeObjectURL(address);
    }
}

/// Films are saved a moment after something has happened.
async function make({id, gameId, seconds}: Capture, isSeen: () => boolean) {
    while (isSeen() && !made.has(id)) {
        await untilMayMake();
        const start = Math.max(0, seconds - 6), ask = () => invoke('preview_game_capture_clip', {
            gameId, id, clip: {start, end: start + 1},
        });
        making = id;
        try {
            made.set(id, await firstPicture(await inTurn(ask)));
        } catch (refused) {
            if (mayMake.value) throw refused;                   // else it gave way, and its turn comes again
        } finally {
            making = '';
        }
    }
    return made.get(id) ?? '';
}

/// A known one need not wait for those that are still to be made. Answers nothing when nobody sees the tile any more.
export const stillOf = async (film: Capture, isSeen: () => boolean) =>
    made.get(film.id) ?? oneByOne(() => make(film, isSeen));
