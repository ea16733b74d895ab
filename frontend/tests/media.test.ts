import './page';
import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import type {MediaCopy, MediaFile, MediaItem, MediaPage} from '../src/core/records';
import {
    copies, coverFor, itemsOf, keep, latestPages, learn, lookAt, removeCopy, smallPictureFor,
} from '../src/library/media';

const file = (id: string, thumbnail?: string) =>
    ({id, kind: 'image', sha256: `${id}!`, metadata: thumbnail ? {thumbnail: {sha256: thumbnail}} : {}}) as MediaFile;
const item = (assetId: string, more: Partial<MediaItem> = {}) =>
    ({assetId, kind: 'image', spoiler: false, audience: 'general', warnings: [], ...more}) as MediaItem;
const gallery = (id: string, items: MediaItem[] = [], assets: MediaFile[] = []) =>
    ({id, creator: {title: id}, document: {items}, assets}) as MediaPage['galleries'][0];
const page = (galleries: MediaPage['galleries'], nextCursor: string | null = null) =>
    ({galleries, nextCursor}) as MediaPage;

test('items of all galleries stand in a row, each with its files and its small picture', () => {
    const film = item('film', {
        kind: 'video', posterId: 'poster', captions: [{assetId: 'words', language: 'en', label: 'English'}],
    });
    const shown = itemsOf([
        page([gallery('a', [film, item('one')], [file('one'), file('words'), file('poster', 'small'), file('film')])]),
        page([gallery('b', [item('one')], [file('one', 'tiny')])]),
    ]);
    deepEqual(shown.map(one => [one.id, one.creator, one.file.sha256, smallPictureFor(one)]),
        [['a film', 'a', 'film!', 'small'], ['a one', 'a', 'one!', 'one!'], ['b one', 'b', 'one!', 'tiny']]);
    equal(shown[0].tracks[0].file.sha256, 'words!');
});

test('what not everybody wants to see says so first', () => {
    equal(coverFor(item('one')), '');
    equal(coverFor(item('one', {spoiler: true, audience: 'mature', warnings: ['gore']})), 'spoiler, for adults, gore');
});

test('a copy that fails leaves nothing kept, and one that goes leaves what other kept items need', async () => {
    const files = [file('film'), file('poster', 'small'), file('words')], kept = new Set<string>();
    const film = item('film', {
        kind: 'video', posterId: 'poster', captions: [{assetId: 'words', language: 'en', label: 'English'}],
    });
    const shown = itemsOf([page([gallery('a', [film, item('poster')], files)])]);
    let refused = 'words!';
    const fetch = async (_: string, {body}: {body: string}) => {
        const {action, hash} = JSON.parse(body);
        if (action === 'save' && hash === refused) return Response.json('The disk is full.', {status: 400});
        if (action === 'save') kept.add(hash);
        if (action === 'unkeep' || action === 'remove') kept.delete(hash);
        return Response.json({hash, kept: [...kept]});
    };
    Object.assign(globalThis, {window: {}, fetch});
    await keep(shown[1]);
    await rejects(() => keep(shown[0]), /The disk is full./);
    deepEqual([...kept], ['poster!', 'small']);
    refused = '';
    await keep(shown[0]);
    equal(kept.size, 4);
    await removeCopy(shown[0], shown);
    deepEqual([...kept], ['poster!', 'small']);
});

test('a gallery that is seen again has as many pages as before, and those that are known are not asked for', async () => {
    const of = (id: string, nextCursor: string | null) => page([gallery(id)], nextCursor);
    const known = [of('a', 'after a'), of('b', 'after b'), of('c', null)], asked: string[] = [];
    let pages: Record<string, MediaPage> = {'': of('new a', 'after a')};
    Object.assign(globalThis, {window: {}, fetch: async (_: string, {body}: {body: string}) => {
        const {after = ''} = JSON.parse(body);
        asked.push(after);
        return after in pages ? Response.json(pages[after]) : Response.json('Later.', {status: 400});
    }});
    const look = async () => (await latestPages('game', () => known)).map(({galleries}) => galleries[0].id);
    deepEqual(await look(), ['new a', 'b', 'c']);
    deepEqual(asked, ['']);
    pages = {'': of('newest', 'after newest'), 'after newest': of('a and b', 'after b')};
    deepEqual(await look(), ['newest', 'a and b', 'c']);
    pages = {'': of('newest', 'after newest')};
    deepEqual(await look(), ['newest']);
    pages = {};
    await rejects(look, /Later./);
});

test('why a file failed is not forgotten when the answer to an earlier question comes', async () => {
    let answer = (_: Response) => {};
    Object.assign(globalThis, {window: {}, fetch: () => new Promise<Response>(done => (answer = done))});
    const copy = (warning: string | null) => ({hash: 'film!', transport: {mode: 'idle', warning}}) as MediaCopy;
    const [shown] = itemsOf([page([gallery('a', [item('film')], [file('film')])])]);
    const look = lookAt(shown);
    learn(copy('It was refused.'));
    answer(Response.json(copy(null)));
    await look;
    equal(copies.value.get('film!')!.transport.warning, 'It was refused.');
});
