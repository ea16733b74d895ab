// What the player shows on the own profile, and what is on its way there.
import {signal} from '@preact/signals';
import {invoke, Refusal} from '../core/api';
import {briefly} from '../core/briefly';
import {longWork} from '../core/long-work';
import * as memory from '../core/memory';
import {list, optional, received, record, text} from '../core/received';
import type {Audience, Capture, OwnProfile, ProfileItem, VideoDetails} from '../core/records';
import {account, player} from '../core/state';

const items = list(record<ProfileItem>({id: text, title: text}));

const ownFilms = async () => received<{items: ProfileItem[]; nativeContext: {sessionTag: string}}>(
    await invoke('hub_request', {action: 'profile-videos', data: {}}),
    {items, nativeContext: record({sessionTag: text})});

export async function ownProfile(): Promise<OwnProfile> {
    const [gallery, {items: films, nativeContext: {sessionTag}}] = await Promise.all(
        [invoke('hub_request', {action: 'profile-gallery', data: {}}), ownFilms()]);
    const {profile, images} = received<OwnProfile>(gallery, {profile: text, images: items});
    return {profile, images, films, sessionTag};
}

export const ownPicture = async (id: string, variant?: 'thumbnail') => received<{dataUrl: string}>(
    await invoke('hub_request', {action: 'gallery-image', data: {id, variant}}), {dataUrl: text}).dataUrl;

const accountKey = () => account.value!.accountKey!;

export const remove = (action: 'profile-gallery' | 'profile-videos', id: string) =>
    invoke('hub_request', {action, data: {operation: 'remove', accountKey: accountKey(), id}});

/// The service need not tell.
const isFor = (audience: Audience, there: Partial<ProfileItem> | null) => (there?.audience ?? audience) === audience;

/// What stands on the profile already stays as it is when it is added again, also for whom. Who wants it otherwise gets
/// it anew. Answers under which title it stands there.
async function place(
    action: 'profile-gallery' | 'profile-videos', {id, title, audience}: ProfileItem, add: () => Promise<unknown>,
): Promise<string> {
    for (let tries = 0; tries < 2; ++tries) {
        const {item} = received<{item: Partial<ProfileItem> | null}>(await add(), {item: optional(record({}))});
        if (isFor(audience, item)) return text(item?.title) ?? title;
        await remove(action, id);
    }
    throw new Refusal('It would not be seen by those whom you chose, so it was taken off your profile again.');
}

/// A screenshot keeps its id there, so that it cannot stand there twice.
export async function addPicture({id, title}: Capture, audience: Audience) {
    const image = await invoke('prepare_profile_capture', {id, accountKey: accountKey()});
    arrived.value = {title: await place('profile-gallery', {id, title, audience}, () => invoke('hub_request', {
        action: 'profile-gallery', data: {operation: 'add', accountKey: accountKey(), id, title, audience, image},
    }))};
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
/// What has arrived last; a film with its id there.
export const arrived = signal<{title: string; film?: string} | null>(null);

const placeOfVideo = () => `video for the profile of ${accountKey()}`;

/// What the next overlay has to know, whose page is another.
interface Kept extends Video {
    /// When the core was last known to be at it, Unix ms.
    sentAt?: number;
    /// The player does not want it any more. It may have arrived though nobody heard of it.
    isLeft?: boolean;
}

/// No video takes longer. What is older went with a launcher that was closed, and waits for the player.
const longest = 3_600_000;
const isSent = ({sentAt = 0}: Kept) => Date.now() - sentAt < longest;

/// What an overlay has sent off, which may be closed by now: the core is at it, or has ended.
function sentOff() {
    const last = player.peek() && memory.readRecord<Kept>(placeOfVideo());
    return last && !last.isLeft && isSent(last) ? last : undefined;
}

longWork({
    endsWith: 'session',
    loss: () => {
        const last = sentOff();
        return last && `If “${last.details.title}” is still on its way to your profile, that ends now. `
            + 'It begins anew when you open the overlay.';
    },
    look: async () => {
        const last = sentOff();
        if (!last) return;
        const kept = memory.read(placeOfVideo());
        const films = await briefly(ownFilms());
        const isThere = films?.items.some(({id}) => id === last.details.id);
        if (!isThere || memory.read(placeOfVideo()) !== kept) return;         // the overlay knows better by now
        memory.write(placeOfVideo(), JSON.stringify({...last, sentAt: 0}));
    },
});

function keep(next: Video, state: Omit<Kept, keyof Video> = {}) {
    memory.write(placeOfVideo(), JSON.stringify({...next, ...state}));
    video.value = state.isLeft ? null : next;
    isSending.value = !!state.sentAt;
}

function end(there: typeof arrived.value = null) {
    memory.forget(placeOfVideo());
    arrived.value = there;
    video.value = null;
    isSending.value = false;
}

/// Whether this page waits for the core's answer.
let isAsking = false;

export async function send(next: Video) {
    const {captureId, details} = next;
    isAsking = true;
    keep(next, {sentAt: Date.now()});
    refusal.value = '';
    arrived.value = null;
    try {
        const title = await place('profile-videos', details,
            () => invoke('upload_profile_capture', {captureId, details, accountKey: accountKey()}));
        end({title, film: details.id});
    } catch (refused) {
        const {message, code} = refused as Refusal;
        // An earlier page has sent it off, and the core is still at it.
        if (code !== 'already_sending') {
            refusal.value = message;
            keep(next);
        }
    }
    isAsking = false;
}

/// What became of the video that was sent off when the overlay was last open. Only the core knows whether it is still
/// on its way, and tells who sends it again. That also brings the reason why it did not arrive.
export async function lookAtVideo() {
    const before = memory.readRecord<Kept>(placeOfVideo());
    if (!before || isAsking) return;
    const {sentAt, isLeft, ...last} = before, wasSent = isSent(before);
    keep(last, {isLeft, sentAt: wasSent ? sentAt : undefined});
    const kept = memory.read(placeOfVideo());
    const films = await ownFilms().catch(() => null), there = films?.items.find(({id}) => id === last.details.id);
    if (isAsking || memory.read(placeOfVideo()) !== kept) return;  // he has decided otherwise
    if (there && !isLeft && isFor(last.details.audience, there)) end({title: there.title, film: there.id});
    else if (wasSent) await send(last);
    else if (there) await remove('profile-videos', there.id).catch(() => {});  // not what he chose last
    else if (isLeft && films) end();
}

export function leaveVideo() {
    keep(video.value!, {isLeft: true});
    return lookAtVideo();
}
