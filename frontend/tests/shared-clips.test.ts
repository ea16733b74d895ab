import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import {h, render} from 'preact';
import {act} from 'preact/test-utils';
import {Element} from './elements';
import {localStorage} from './local-storage';
import {soon} from './soon';

Object.assign(globalThis, {localStorage});

/// All that stands there, each text and button in its turn.
const read = ({childNodes, localName, data}: Element): string[] =>
    (localName === '#text' ? [data] : childNodes.flatMap(read));

test('whoever sent a film can take it back whatever becomes of it, and the other cannot', async () => {
    const {ClipOf} = await import('../src/chat/clips');
    const {clipTagOf, people} = await import('../src/chat/talk');
    const isOffered = (state: 'ready' | 'coming' | 'gone' | undefined, tag: string | null, isMine = true) => {
        clipTagOf.value = {mira: tag};
        const body = new Element('body') as unknown as HTMLElement;
        render(h(ClipOf, {clip: {id: 'sea', title: 'Out at sea', state}, other: 'mira', isMine}), body);
        const texts = read(body as unknown as Element);
        render(null, body);
        return texts.at(-1)!;
    };
    const takeBack = 'Take it back…', watch = 'Out at sea', gone = 'This clip is not there any more.';
    deepEqual([isOffered('ready', null), isOffered('coming', 'tag'), isOffered('gone', null)], [takeBack, takeBack, gone]);
    deepEqual([isOffered('ready', 'tag'), isOffered(undefined, 'tag')], [watch, watch]);
    equal(isOffered('ready', null, false), '“Out at sea” can be watched by friends only.');
    people.value = [{handle: 'mira', name: 'Mira', about: '', relation: 'friend', status: 'online', gameId: null}];
    equal(isOffered('ready', null, false), '“Out at sea” cannot be watched just now.');
});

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

/// What the web view does with a film that it cannot play. One without an error would seem to go on by itself.
const giveUp = (page: Element) => Object.assign(page.firstChild!, {error: {}}).dispatchEvent(new Event('error'));

test('a film that does not begin is tried once more before the computer is said to be at fault', async () => {
    const {Film} = await import('../src/parts/film');
    const body = new Element('body'), page = body as unknown as HTMLElement;
    let begun = 0;
    const play = async () => void ++begun;
    Object.assign(Element.prototype, {play, pause() {}, load() {}, focus() {}, currentTime: 0});
    Object.assign(globalThis, {fetch: async () => new Response(null)});
    await act(() => render(h(Film, {address: 'raradu-private://localhost/a', poster: '', label: 'Out at sea'}), page));
    giveUp(body);
    await soon(() => begun === 2);
    const said = () => read(body).join('');
    deepEqual([begun, said()], [2, '']);
    giveUp(body);
    await soon(() => !!said());
    deepEqual([begun, said()], [2, 'This video cannot be played on this computer. Try again']);
    await act(() => render(null, page));
});

test('a film keeps its address while it plays, and takes the newest one at the next try', async () => {
    const {Film} = await import('../src/parts/film');
    const body = new Element('body'), page = body as unknown as HTMLElement;
    Object.assign(Element.prototype, {src: '', play: async () => {}, pause() {}, load() {}, focus() {}});
    Object.assign(globalThis, {fetch: async () => new Response(null, {status: 401})});
    const draw = (session: string) => act(() => render(
        h(Film, {address: `raradu-private://localhost/${session}`, poster: '', label: 'Out at sea'}), page));
    const session = () => (body.firstChild as unknown as HTMLVideoElement).src.split('/').at(-1);
    await draw('first');
    await draw('second');
    equal(session(), 'first');
    giveUp(body);
    const problem = () => body.childNodes.find(({localName}) => localName === 'p');
    await soon(() => !!problem());
    await act(() => void problem()!.childNodes.at(-1)!.dispatchEvent(new Event('click')));
    equal(session(), 'second');
    await act(() => render(null, page));
});
