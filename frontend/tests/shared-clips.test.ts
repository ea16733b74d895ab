import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import './elements';
import {localStorage} from './local-storage';

Object.assign(globalThis, {localStorage});

test('a message stays in sight whatever the service leaves out of it', async () => {
    const {askConversation} = await import('../src/chat/answers');
    const posts = [
        {author: 'mira', at: 0, text: null, clip: {id: 'sea', title: 'Out at sea'}},
        {author: 'mira', at: 0, clip: {id: 'sea'}}, {author: 'mira', at: 0, text: 'Look!', clip: 'sea'},
    ];
    const thread = {id: 'mira', title: 'Mira', unread: 0, posts};
    Object.assign(globalThis, {fetch: async () => Response.json({thread, nativeContext: null})});
    deepEqual((await askConversation('watch', {id: 'mira'})).thread.posts.map(({text, clip}) => [text, clip?.title]),
        [['', 'Out at sea'], ['', undefined], ['Look!', undefined]]);
});

test('a film is not heard once its dialog has to wait', async () => {
    const {show} = await import('../src/parts/film');
    const dialog = new EventTarget(), heard: string[] = [];
    const video = {closest: () => dialog, pause: () => heard.push('rests'), removeAttribute() {}, load() {}};
    const leave = show(video as unknown as HTMLVideoElement);
    dialog.dispatchEvent(new Event('close'));
    leave();
    dialog.dispatchEvent(new Event('close'));
    deepEqual(heard, ['rests']);
});
