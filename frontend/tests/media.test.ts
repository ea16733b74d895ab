import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import type {MediaFile, MediaItem, MediaPage} from '../src/core/records';
import {coverFor, itemsOf, smallPictureFor} from '../src/library/media';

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
