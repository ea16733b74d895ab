// A creator's own media on their way to the service. The core sends no events for them, so that pages ask while one goes.
import {computed, effect, signal} from '@preact/signals';
import {invoke} from '../core/api';
import {keepLatest} from '../core/latest';
import {longWork} from '../core/long-work';
import {list, received, record, text} from '../core/received';
import type {Draft, Upload, UploadStatus, Workspace} from '../core/records';
import {path} from '../core/route';
import {watch} from '../core/watch';
import {tell} from '../parts/toast';

export const uploads = signal<UploadStatus | null>(null);
export const sending = computed(() => uploads.value?.operations.find(({active}) => active));

/// How far an upload is, as far as the service has confirmed it or is about to.
export const shareOf = ({transferredBytes, file}: Upload) => transferredBytes / file.sizeBytes;

export const lookAtUploads = keepLatest(uploads, () => invoke('project_media_upload_state'));

longWork({
    endsWith: 'session',
    loss: () => !!sending.value
        && `${sending.value.file.name} is being sent. That ends now, and goes on from “Your media”.`,
    steps: {
        marketplace: () => (sending.value
            ? [{done: sending.value.transferredBytes, total: sending.value.file.sizeBytes}] : []),
    },
    look: lookAtUploads,
});

/// Whatever is done about uploads shows at once, also when it is refused.
async function showing<Answer>(asked: Promise<Answer>) {
    try {
        return await asked;
    } finally {
        await lookAtUploads();
    }
}

/// Shows what the core knows, and asks the service whether this account may send something. Once that is known it is
/// not asked again: without an answer, what is sent would stop, and the files that were chosen would be let go of.
export async function checkUploads() {
    await lookAtUploads();
    if (uploads.value!.needsIdentity) await showing(invoke('project_media_upload_sync'));
}

const act = (data: Parameters<typeof invoke<'project_media_upload_action'>>[1]['data']) =>
    showing(invoke('project_media_upload_action', {data}));

const pick = () => showing(invoke('choose_project_media'));

export const release = (id: string) => act({action: 'release', id});
export const begin = (selectionId: string, spaceId: string, projectId: string) =>
    act({action: 'begin', selectionId, spaceId, projectId});
export const pause = (id: string) => act({action: 'pause', id});
export const resume = (id: string) => act({action: 'resume', id});

/// A file that is refused is let go of again.
async function resumeWith(id: string, selectionId: string) {
    try {
        await act({action: 'resume', id, selectionId});
    } catch (refusal) {
        await release(selectionId);
        throw refusal;
    }
}

/// After a restart the core asks for the file once more.
export async function resumeWithFile(id: string) {
    const chosen = await pick();
    if (chosen) await resumeWith(id, chosen.id);
}

/// One that was half sent before a restart goes on.
export async function chooseFile() {
    const chosen = await pick();
    const begun = chosen && uploads.value!.operations.find(
        ({phase, file}) => phase === 'needs-file' && file.sha256 === chosen.file.sha256);
    if (begun) await resumeWith(begun.id, chosen.id);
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
        if (!ended || path.peek() === '/marketplace/media') return;
        if (ended.phase === 'ready') tell(`${ended.file.name} has arrived.`);
        else if (ended.phase === 'error') tell(`${ended.file.name} was not sent: ${ended.error}`);
    };
});

const request = (action: string) => invoke('project_media_request', {action, data: {}});

export const workspaces = async () => received<{spaces: Workspace[]}>(
    await request('workspaces'), {spaces: list(record<Workspace>({id: text, title: text}))}).spaces;

/// Those that have wholly arrived: what was given up on the way stays at the service for ever.
export const drafts = async () => received<{assets: Draft[]}>(await request('assets'), {
    assets: list(record<Draft>({id: text, spaceId: text, projectId: text, kind: text as never, name: text, state: text})),
}).assets.filter(({state}) => state === 'ready');
