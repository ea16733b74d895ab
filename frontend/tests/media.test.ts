import './page';
import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import type {MediaCopy, MediaFile, MediaItem, MediaPage} from '../src/core/records';
import {
    copies, coverFor, itemsOf, keep, latestPages, learn, lookAt, removeCopy, smallPictureFor,
} from '../src/library/media';

const file = (id: string, thumbnail?: string): MediaFile =>
    ({id, kind: 'image', sha256: `${id}!`, sizeBytes: 1, metadata: thumbnail ? {thumbnail: {sha256: thumbnail}} : {}});
const item = (assetId: string, more: Partial<MediaItem> = {}): MediaItem => ({
    assetId, kind: 'image', caption: '', credit: '', sourceUrl: '', spoiler: false, audience: 'general', warnings: [],
    ...more,
});

test('items of all galleries stand in a row, each with its files and its small picture', () => {
    const gallery = (id: string, items: MediaItem[], assets: MediaFile[]) =>
        ({id, creator: {title: id}, document: {items}, assets});
    const page = (...galleries: MediaPage['galleries']): MediaPage =>
        ({galleries, nextCursor: null, transport: {mode: 'network', capturedAt: '', warning: null}});
    const film = item('film', {
        kind: 'video', posterId: 'poster', captions: [{assetId: 'words', language: 'en', label: 'English'}],
    });
    const shown = itemsOf([
        page(gallery('a', [film, item('one')], [file('one'), file('words'), file('poster', 'small'), file('film')])),
        page(gallery('b', [item('one')], [file('one', 'tiny')])),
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
    const gallery = itemsOf([{
        galleries: [{id: 'a', creator: {title: 'a'}, document: {items: [film, item('poster')]}, assets: files}],
        nextCursor: null, transport: {mode: 'network', capturedAt: '', warning: null},
    }]);
    let refused = 'words!';
    const fetch = async (_: string, {body}: {body: string}) => {
        const {action, hash} = JSON.parse(body);
        if (action === 'save' && hash === refused) return Response.json('The disk is full.', {status: 400});
        if (action === 'save') kept.add(hash);
        if (action === 'unkeep' || action === 'remove') kept.delete(hash);
        return Response.json({hash, kept: [...kept]});
    };
    Object.assign(globalThis, {window: {}, fetch});
    await keep(gallery[1]);
    await rejects(() => keep(gallery[0]), /The disk is full./);
    deepEqual([...kept], ['poster!', 'small']);
    refused = '';
    await keep(gallery[0]);
    equal(kept.size, 4);
    await removeCopy(gallery[0], gallery);
    deepEqual([...kept], ['poster!', 'small']);
});

test('a gallery that is seen again has as many pages as before, and those that are known are not asked for', async () => {
    const page = (id: string, nextCursor: string | null): MediaPage =>
        ({galleries: [{id, creator: {title: ''}, document: {items: []}, assets: []}], nextCursor,
            transport: {mode: 'network', capturedAt: '', warning: null}});
    const known = [page('a', 'after a'), page('b', 'after b'), page('c', null)], asked: string[] = [];
    let gallery: Record<string, MediaPage> = {'': page('new a', 'after a')};
    Object.assign(globalThis, {window: {}, fetch: async (_: string, {body}: {body: string}) => {
        const {after = ''} = JSON.parse(body);
        asked.push(after);
        return after in gallery ? Response.json(gallery[after]) : Response.json('Later.', {status: 400});
    }});
    const look = async () => (await latestPages('game', () => known)).map(({galleries}) => galleries[0].id);
    deepEqual(await look(), ['new a', 'b', 'c']);
    deepEqual(asked, ['']);
    gallery = {'': page('newest', 'after newest'), 'after newest': page('a and b', 'after b')};
    deepEqual(await look(), ['newest', 'a and b', 'c']);
    gallery = {'': page('newest', 'after newest')};
    deepEqual(await look(), ['newest']);
    gallery = {};
    await rejects(look, /Later./);
});

test('why a file failed is not forgotten when the answer to an earlier question comes', async () => {
    let answer = (_: Response) => {};
    Object.assign(globalThis, {window: {}, fetch: () => new Promise<Response>(done => (answer = done))});
    const copy = (warning: string | null) => ({hash: 'film!', transport: {mode: '', warning}}) as MediaCopy;
    const [shown] = itemsOf([{
        galleries: [{id: 'a', creator: {title: ''}, document: {items: [item('film')]}, assets: [file('film')]}],
        nextCursor: null, transport: {mode: 'network', capturedAt: '', warning: null},
    }]);
    const look = lookAt(shown);
    learn(copy('It was refused.'));
    answer(Response.json(copy(null)));
    await look;
    equal(copies.value.get('film!')!.transport.warning, 'It was refused.');
});
