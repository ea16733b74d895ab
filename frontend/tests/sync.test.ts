import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import {refresh} from '../src/core/state';
import {lookAtAccount} from '../src/library/layout-sync';

const asked: string[] = [];
let isDamaged = false, offline = true, layout: object = {layout: null};
const answers: Record<string, (args: {action: string}) => unknown> = {
    snapshot: () => ({preferences: {settings: {offline}, collections: [], games: {}}, running: [], downloads: []}),
    hub_request: () => layout,
    library_sync_control: ({action}) => {
        asked.push(action);
        isDamaged &&= action !== 'pause';
        return {state: 'off', stamp: {revision: 3}};
    },
};
const fetch = async (address: string, {body}: {body: string}) => {
    const answer = answers[address.replace('/ipc/', '')](JSON.parse(body));
    return isDamaged
        ? new Response('"Damaged."', {status: 400, headers: {'x-tolvu-code': 'no_sync_record'}})
        : new Response(JSON.stringify(answer));
};
const window = Object.assign(new EventTarget(), {
    location: {hash: ''},
    document: Object.assign(new EventTarget(), {documentElement: {classList: new Set()}, querySelector: () => null}),
});
const localStorage = {getItem: () => null, setItem: () => {}, removeItem: () => {}};
Object.assign(globalThis, {window, fetch, localStorage}, window, {addEventListener: window.addEventListener.bind(window)});

test('a damaged record does not keep the player from turning sync on', async () => {
    isDamaged = true;
    deepEqual(await lookAtAccount(), {stamp: {revision: 3}, collections: []});
    deepEqual(asked.splice(0), ['inspect', 'pause', 'inspect']);
});

test('an account is not taken for empty because its answer is another one', async () => {
    layout = {ok: true};
    await rejects(lookAtAccount, /unexpected response/);
    asked.length = 0;
});

test('sync goes on after offline mode, and when the player comes back a minute later', async () => {
    const {followLayout} = await import('../src/frame/layout');
    const later = setTimeout, pause = () => new Promise(done => later(done, 20));
    Object.assign(globalThis, {setTimeout: (run: () => void) => later(run, 0), setInterval: () => 0});
    await refresh();
    followLayout();
    await pause();
    offline = false;
    await refresh();
    await pause();
    deepEqual(asked, ['auto', 'auto']);

    const now = Date.now;
    for (const [seconds, looks] of [[50, 2], [70, 3], [80, 3], [140, 4]]) {
        Date.now = () => now() + seconds * 1000;
        window.dispatchEvent(new Event('focus'));
        await pause();
        equal(asked.length, looks, `${seconds} seconds later`);
    }
});
