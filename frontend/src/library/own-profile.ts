// What the player shows on the own profile, and what is on its way there.
import {signal} from '@preact/signals';
import {invoke} from '../core/api';
import {list, received, record, text} from '../core/received';
import type {Audience, Capture, OwnProfile, ProfileItem, VideoDetails} from '../core/records';
import {account} from '../core/state';

const items = list(record<ProfileItem>({id: text, title: text}));

const ownFilms = async () => received<{items: ProfileItem[]; nativeContext: {sessionTag: string}}>(
    await invoke('hub_request', {action: 'profile-videos', data: {}}),
    {items, nativeContext: record({sessionTag: text})});

export async function ownProfile(): Promise<OwnProfile> {
    const {profile, images} = received<OwnProfile>(
        await invoke('hub_request', {action: 'profile-gallery', data: {}}), {profile: text, images: items});
    const {items: films, nativeContext: {sessionTag}} = await ownFilms();
    return {profile, images, films, sessionTag};
}

export const ownPicture = async (id: string, variant?: 'thumbnail') => received<{dataUrl: string}>(
    await invoke('hub_request', {action: 'gallery-image', data: {id, variant}}), {dataUrl: text}).dataUrl;

const accountKey = () => account.value!.accountKey!;

export const remove = (action: 'profile-gallery' | 'profile-videos', id: string) =>
    invoke('hub_request', {action, data: {operation: 'remove', accountKey: accountKey(), id}});

/// A screenshot keeps its id there, so that it cannot stand there twice.
export async function addPicture({id, title}: Capture, audience: Audience) {
    const image = await invoke('prepare_profile_capture', {id, accountKey: accountKey()});
    await invoke('hub_request', {
        action: 'profile-gallery', data: {operation: 'add', accountKey: accountKey(), id, title, audience, image},
    });
    arrived.value = title;
}

export interface Video {
    captureId: string;
    details: VideoDetails;
}

/// The video that is on its way, or that waits for another try. The core goes on with it when the window is gone.
export const video = signal<Video | null>(null);
export const isSending = signal(false);
/// Why it did not arrive, in the core's words.
export const refusal = signal('');
/// The title of what has arrived last.
export const arrived = signal('');

const kept = () => `video for the profile of ${accountKey()}`;

export function forgetVideo() {
    localStorage.removeItem(kept());
    video.value = null;
}

function end(title: string) {
    arrived.value = title;
    forgetVideo();
}

export async function send(next: Video) {
    localStorage.setItem(kept(), JSON.stringify(next));
    video.value = next;
    isSending.value = true;
    refusal.value = arrived.value = '';
    try {
        await invoke('upload_profile_capture', {...next, accountKey: accountKey()});
        end(next.details.title);
    } catch (refused) {
        refusal.value = (refused as Error).message;
    }
    isSending.value = false;
}

/// What became of the video that was on its way when the overlay was last open. It may still arrive.
export async function lookAtVideo() {
    const text = localStorage.getItem(kept());
    if (!text || isSending.value) return;
    const {details} = video.value = JSON.parse(text) as Video;
    const films = await ownFilms().catch(() => null);
    if (films?.items.some(({id}) => id === details.id)) end(details.title);
}
