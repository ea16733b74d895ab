// A creator's own media on their way to the service. The core sends no events for them, so that pages ask while one goes.
import {computed, effect, signal} from '@preact/signals';
import {invoke} from '../core/api';
import {keepEqual} from '../core/equal';
import {list, number, received, record, text} from '../core/received';
import type {Draft, OwnProfile, Upload, UploadStatus, Workspace} from '../core/records';
import {place} from '../core/route';
import {watch} from '../core/watch';
import {tell} from '../parts/toast';

export const uploads = signal<UploadStatus | null>(null);
export const sending = computed(() => uploads.value?.operations.find(({active}) => active));

/// How far an upload is, as far as the service has confirmed it or is about to.
export const shareOf = ({transferredBytes, file}: Upload) => transferredBytes / file.sizeBytes;

export async function lookAtUploads() {
    uploads.value = keepEqual(uploads.value, await invoke('project_media_upload_state'));
}

/// Asks the service too whether this account may send something.
export async function checkUploads() {
    uploads.value = keepEqual(uploads.value, await invoke('project_media_upload_sync'));
}

/// Whatever is done to an upload shows at once.
async function act(data: Parameters<typeof invoke<'project_media_upload_action'>>[1]['data']) {
    try {
        await invoke('project_media_upload_action', {data});
    } finally {
        await lookAtUploads();
    }
}

export async function chooseFile() {
    const chosen = await invoke('choose_project_media');
    await lookAtUploads();
    return chosen;
}

export const release = (id: string) => act({action: 'release', id});
export const begin = (selectionId: string, spaceId: string, projectId: string) =>
    act({action: 'begin', selectionId, spaceId, projectId});
export const pause = (id: string) => act({action: 'pause', id});
export const resume = (id: string) => act({action: 'resume', id});

/// After a restart the core asks for the file once more. One that is not the same is let go of again.
export async function resumeWithFile(id: string) {
    const chosen = await chooseFile();
    if (!chosen) return;
    try {
        await act({action: 'resume', id, selectionId: chosen.id});
    } catch (refusal) {
        await release(chosen.id);
        throw refusal;
    }
}

/// One that runs is paused first, which takes it a moment.
export async function cancel(id: string) {
    if (sending.value?.id === id) {
        await pause(id).catch(() => {});
        while (sending.value?.id === id) {
            await new Promise(done => setTimeout(done, 100));
            await lookAtUploads();
        }
    }
    await act({action: 'forget', id});
}

/// Looks while something is sent, and tells the player elsewhere how it ended.
effect(() => {
    const id = sending.value?.id;
    if (!id) return;
    const stop = watch(1, lookAtUploads);
    return () => {
        stop();
        const ended = uploads.peek()?.operations.find(one => one.id === id);
        if (!ended || place.peek() === 'marketplace') return;
        if (ended.phase === 'ready') tell(`${ended.file.name} has arrived.`);
        else if (ended.phase === 'error') tell(`${ended.file.name} was not sent: ${ended.error}`);
    };
});

const request = (action: string) => invoke('project_media_request', {action, data: {}});

export const workspaces = async () => received<{spaces: Workspace[]}>(
    await request('workspaces'), {spaces: list(record<Workspace>({id: text, title: text}))}).spaces;

export const drafts = async () => received<{assets: Draft[]}>(await request('assets'), {
    assets: list(record<Draft>({id: text, spaceId: text, projectId: text, kind: text as never, name: text, state: text})),
}).assets;

/// What the player shows on the own profile, of which copies can be had.
export const ownProfile = async () => received<OwnProfile>(
    await invoke('hub_request', {action: 'profile-gallery', data: {}}),
    {profile: text, images: number, videos: list(record({id: text, title: text}))});
