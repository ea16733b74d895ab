import {deepEqual, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import './page';
import {cancel, checkUploads, chooseFile, lookAtUploads, resumeWithFile} from '../src/marketplace/uploads';

const file = {name: 'film.mp4', kind: 'video', mime: 'video/mp4', sizeBytes: 100, sha256: 'a'};

/// A core that sends one file, and writes down what it is asked to do.
function standIn(refuses: string) {
    const asked: string[] = [], upload = {id: 'a', file, active: true, transferredBytes: 50, phase: ''};
    const fetch = async (address: string, {body}: {body: string}) => {
        const {data} = JSON.parse(body);
        if (address.endsWith('choose_project_media')) return Response.json({id: 'wrong', file, preview: null});
        if (address.endsWith('project_media_upload_state')) return Response.json({operations: [upload], selections: []});
        asked.push(`${data.action} ${data.id}`);
        if (data.action === 'pause') setTimeout(() => (upload.active = false), 50);
        return data.action === refuses ? Response.json('Another file.', {status: 400}) : Response.json({});
    };
    Object.assign(globalThis, {fetch});
    return {asked, upload};
}

test('what is cancelled stops first, a wrong file is let go of again, and a half sent one goes on', async () => {
    const {asked, upload} = standIn('resume');
    await lookAtUploads();
    await cancel('a');
    deepEqual(asked, ['pause a', 'forget a']);
    await rejects(() => resumeWithFile('a'), /Another file./);
    deepEqual(asked.slice(2), ['resume a', 'release wrong']);
    await chooseFile();
    upload.phase = 'needs-file';
    await rejects(chooseFile, /Another file./);
    deepEqual(asked.slice(4), ['resume a', 'release wrong']);
});

test('a look at the page asks about the account until it is known: a lost answer would end uploads', async () => {
    const asked: string[] = [];
    let needsIdentity = true;
    Object.assign(globalThis, {fetch: async (address: string) => {
        asked.push(address.split('/').at(-1)!);
        if (address.endsWith('project_media_upload_sync')) needsIdentity = false;
        return Response.json({needsIdentity, operations: [], selections: []});
    }});
    await checkUploads();
    await checkUploads();
    deepEqual(asked.filter(command => command === 'project_media_upload_sync').length, 1);
});
