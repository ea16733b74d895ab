import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {localStorage} from './local-storage';
import {soon} from './soon';

/// What the core and the service answer, by the command's name.
const job = {id: 'a', gameId: 'doom', status: 'downloading', origin: 'manual', speed: 0, downloaded: 1, total: 2};
const films = {items: [] as {id: string; title: string}[], nativeContext: {sessionTag: 'a'}};
const answers: Record<string, unknown> = {
    native_auth_status: {phase: 'signed-in', accountKey: 'robin'}, hub_request: films, media_cache_request: {kept: []},
    snapshot: {
        preferences: {games: {}, activity: {}, collections: []}, entries: [], running: [], downloads: [job], releases: null,
    },
    cloud_saves_request: {
        accountKey: 'robin', enabled: true, saves: [], localSaves: [{slot: 0, digest: 'a', bytes: 51}],
        deviceSync: {automatic: true, next: {0: 'upload'}, sending: true},
    },
};
let arrive = () => {};
const arrival = new Promise<void>(done => (arrive = done));
const fetch = async (address: string, {body}: {body: string}) => {
    if (JSON.parse(body).action === 'save') await arrival;
    return Response.json(answers[address.replace('/ipc/', '')] ?? null);
};
const window = Object.assign(new EventTarget(), {location: {hash: ''}});
Object.assign(globalThis, {
    window, location: window.location, localStorage, fetch, addEventListener: window.addEventListener.bind(window),
    document: Object.assign(new EventTarget(), {hidden: false, documentElement: {classList: new Set()}}),
});
const {lookAtLongWork, lossesBy} = await import('../src/core/long-work');
const {account, follow} = await import('../src/core/state');
/// Whoever ends that is told of one thing with these words, or of nothing.
async function tells(end: 'launcher' | 'session', words: string) {
    const found = () => lossesBy(end).match(words || /^$/)?.[0];
    await soon(() => found() === words);
    deepEqual(found(), words, lossesBy(end));
}

test('whoever quits is told of a download, also after signing out', async () => {
    await import('../src/library/downloads');
    follow();
    await tells('launcher', 'A download is not finished');
    await tells('session', '');
    account.value = {phase: 'signed-out'} as typeof account.value;
    await tells('launcher', 'What is still being downloaded stops now');
    answers.snapshot = {...answers.snapshot as object, downloads: []};
    account.value = answers.native_auth_status as typeof account.value;
    await tells('launcher', '');
});

test('whoever leaves is told of saves that the cloud does not have yet', async () => {
    const {lookAtSaves} = await import('../src/library/saves');
    await lookAtSaves();
    await tells('session', 'not in the cloud yet');
    Object.assign(answers.cloud_saves_request as object, {deviceSync: {automatic: true}});
    await lookAtSaves();
    await tells('session', '');

    const {snapshot, cloud_saves_request} = answers, activity = {'freedoom-1': {sessions: [{startedAt: 1}]}};
    answers.snapshot = {...snapshot as object, preferences: {games: {}, activity, collections: []}};
    answers.cloud_saves_request = null;                       // away since the player began
    await lookAtLongWork();
    await tells('session', 'may be on this PC only');
    Object.assign(answers, {cloud_saves_request});
    await lookAtLongWork();
    await tells('session', '');
});

test('whoever leaves is told of a film that a closed overlay has sent off, until it has arrived', async () => {
    await import('../src/library/own-profile');
    const kept = {captureId: 'replay', details: {id: 'film', title: 'Harbour'}, sentAt: Date.now()};
    localStorage.setItem('video for the profile of robin', JSON.stringify(kept));
    await lookAtLongWork();
    await tells('session', '“Harbour”');
    films.items = [{id: 'film', title: 'Harbour'}];
    await lookAtLongWork();
    await tells('session', '');
});

test('whoever quits is told of a picture to keep of which nothing has come yet', async () => {
    const {keep} = await import('../src/library/media');
    const file = {sha256: 'a', metadata: {}}, kept = keep({file, tracks: []} as never as Parameters<typeof keep>[0]);
    await tells('launcher', 'keep offline');
    arrive();
    await kept;
    await tells('launcher', '');
    account.value = null;                                     // ends what looks at the library
});
