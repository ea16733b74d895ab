import {equal} from 'node:assert/strict';
import {test} from 'node:test';

test('a video that did not arrive waits for another try, also in the next overlay', async () => {
    const kept = new Map<string, string>(), service = {refuse: 'The storage is full.', items: [] as object[]};
    const fetch = async (address: string) => {
        if (address.endsWith('profile_capture') && service.refuse) return Response.json(service.refuse, {status: 400});
        return Response.json({items: service.items, nativeContext: {sessionTag: 'a'}});
    };
    const localStorage = {
        getItem: (name: string) => kept.get(name) ?? null,
        setItem: (name: string, text: string) => void kept.set(name, text),
        removeItem: (name: string) => void kept.delete(name),
    };
    Object.assign(globalThis, {
        window: {}, location: {hash: ''}, addEventListener() {}, fetch, localStorage,
        document: {hidden: false, addEventListener() {}, documentElement: {classList: {toggle() {}}}},
    });
    const {account} = await import('../src/core/state');
    const {arrived, lookAtVideo, refusal, send, video} = await import('../src/library/own-profile');
    account.value = {accountKey: 'robin'} as never;
    const details = {
        id: 'film', title: 'Harbour', start: 0, length: 30, description: 'Wind', audience: 'public', rights: true,
    } as const;

    await send({captureId: 'replay', details});
    equal(refusal.value, 'The storage is full.');
    video.value = null;                                       // as in a new window
    await lookAtVideo();
    equal(video.value!.details.title, 'Harbour');
    service.items = [{id: 'film', title: 'Harbour'}];
    await lookAtVideo();
    equal(video.value, null);
    equal(arrived.value, 'Harbour');
    equal(kept.size, 0);

    service.refuse = '';
    await send({captureId: 'replay', details});
    equal(video.value, null);
    equal(refusal.value, '');
});
