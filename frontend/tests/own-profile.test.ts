import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import './page';
import {account} from '../src/core/state';
import {
    addPicture, arrived, isSending, leaveVideo, lookAtVideo, refusal, send, video,
} from '../src/library/own-profile';

interface Item {
    id: string;
    title: string;
    audience: string;
}

const busy = 'A profile video is already being prepared.';
const codes: Record<string, string> = {[busy]: 'already_sending'};
const kept = new Map<string, string>(), service = {refuse: '', isAway: false, items: [] as Item[]};

/// Keeps what stands there as it is, as the service does.
function add(item: Item) {
    if (!service.items.some(({id}) => id === item.id)) service.items.push(item);
    return {item: service.items.find(({id}) => id === item.id)};
}

const fetch = async (address: string, {body}: {body: string}) => {
    const {details, data} = JSON.parse(body);
    if (service.isAway) return Response.json('The service does not answer.', {status: 400});
    if (address.endsWith('upload_profile_capture')) {
        const headers = {'x-tolvu-code': codes[service.refuse] ?? ''};
        return service.refuse ? Response.json(service.refuse, {status: 400, headers}) : Response.json(add(details));
    }
    if (data?.operation === 'add') return Response.json(add(data));
    if (data?.operation === 'remove') service.items = service.items.filter(({id}) => id !== data.id);
    return Response.json({items: service.items, nativeContext: {sessionTag: 'a'}});
};
const localStorage = {
    getItem: (name: string) => kept.get(name) ?? null,
    setItem: (name: string, text: string) => void kept.set(name, text),
    removeItem: (name: string) => void kept.delete(name),
};
Object.assign(globalThis, {fetch, localStorage});
account.value = {accountKey: 'robin'} as never;

const details = {
    id: 'film', title: 'Harbour', start: 0, length: 30, description: 'Wind', audience: 'public', rights: true,
} as const;
const openAgain = () => {
    video.value = null;
    isSending.value = false;
    refusal.value = '';
    return lookAtVideo();
};

test('a video that did not arrive waits for another try, also in the next overlay', async () => {
    service.refuse = 'The storage is full.';
    await send({captureId: 'replay', details});
    equal(refusal.value, 'The storage is full.');
    await openAgain();
    deepEqual([video.value!.details.title, isSending.value], ['Harbour', false]);
    service.items = [details];
    await lookAtVideo();
    deepEqual([video.value, arrived.value, kept.size], [null, {title: 'Harbour', film: 'film'}, 0]);
});

test('an overlay that is opened again learns from the core that a video is still on its way', async () => {
    service.items = [];
    service.refuse = busy;
    await send({captureId: 'replay', details});
    await openAgain();
    deepEqual([isSending.value, refusal.value], [true, '']);
    service.refuse = 'The storage is full.';
    await lookAtVideo();
    deepEqual([isSending.value, refusal.value], [false, 'The storage is full.']);

    // It may have arrived all the same, which is seen once the service answers.
    service.items = [details];
    service.isAway = true;
    await leaveVideo();
    deepEqual([video.value, service.items.length], [null, 1]);
    service.isAway = false;
    await openAgain();
    await lookAtVideo();
    deepEqual([video.value, service.items, kept.size], [null, [], 0]);
});

test('a video that went with a closed launcher waits for the player', async () => {
    service.refuse = '';
    const old = {captureId: 'replay', details, sentAt: Date.now() - 4_000_000};
    kept.set('video for the profile of robin', JSON.stringify(old));
    await openAgain();
    deepEqual([isSending.value, video.value!.details.id, service.items], [false, 'film', []]);
});

test('what stands on the profile already is seen by those whom the player chose last', async () => {
    service.refuse = '';
    service.items = [details];
    await send({captureId: 'replay', details: {...details, audience: 'private'}});
    const picture = {id: 'shot', title: 'Boats'} as Parameters<typeof addPicture>[0];
    await addPicture(picture, 'public');
    await addPicture(picture, 'friends');
    deepEqual(service.items.map(({id, audience}) => [id, audience]), [['film', 'private'], ['shot', 'friends']]);
    equal(video.value, null);
});
