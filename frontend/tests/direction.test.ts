import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {signal} from '@preact/signals';
import {createElement, Fragment, render} from 'preact';
import {soon} from './soon';

/// As much of a page as texts need.
class Node {
    readonly childNodes: Node[] = [];
    readonly nodeType = 3;
    constructor(public data = '') {}
    get firstChild() {
        return this.childNodes[0] ?? null;
    }
    insertBefore(child: Node) {
        this.childNodes.push(child);
    }
}

test('a title of somebody else turns no word of ours round, and other scripts stay as they are', async () => {
    await import('../src/parts/direction');
    Object.assign(globalThis, {document: {createTextNode: (text: string) => new Node(text)}});
    const page = new Node(), refusal = signal('\u202eNot now.');
    const texts = ['Sharp \u202etextures', ' by Eve', ' and \u05e0\u05e2\u05de\u05d4\u200f', refusal];
    render(createElement(Fragment, null, ...texts), page as unknown as Element);
    const drawn = () => page.childNodes.map(({data}) => data);
    deepEqual(drawn(), ['Sharp textures', ' by Eve', ' and \u05e0\u05e2\u05de\u05d4\u200f', 'Not now.']);
    refusal.value = 'Sharp \u202etextures are busy.';
    await soon(() => drawn()[3] !== 'Not now.');
    deepEqual(drawn()[3], 'Sharp textures are busy.');
});

test('a line that is written begins where its letters do, or its end would lie out of sight', async () => {
    await import('../src/parts/direction');
    const fields = ['text', 'range'].map(type => createElement<{type: string; dir?: string}>('input', {type}));
    deepEqual(fields.map(({props}) => props.dir), ['auto', undefined]);
});

test('a letter under thousands of marks, which would keep the window busy, is drawn with a few', async () => {
    await import('../src/parts/direction');
    const page = new Node(), marks = '\u0301\u0323';
    render(createElement(Fragment, null, `e${marks.repeat(150_000)} Zoe\u0308`), page as unknown as Element);
    deepEqual(page.childNodes[0].data, `e${marks.repeat(15)} Zoe\u0308`);
});

test('a long text of mixed directions comes in parts, and reads as it was written', async () => {
    await import('../src/parts/direction');
    Object.assign(document, {createElementNS: () => new Node()});
    const pieces = ['\u05d0a1', '\u06271\u00a0', '\u05d0a1 ', '\u05d0\u05b8'];
    for (const text of pieces.map(piece => piece.repeat(5000))) {
        const page = new Node();
        render(createElement(Fragment, null, text), page as unknown as Element);
        const drawn = page.childNodes.map(({data}) => data);
        deepEqual(drawn.join(''), text);
        deepEqual(drawn.filter(part => part.length > 300 || /^\p{M}/u.test(part)), []);
        // Between two parts lies a blank or an element that lets the word break.
        deepEqual(drawn.filter((part, at) => at && part && drawn[at - 1] && !drawn[at - 1].endsWith(' ')), []);
    }
});

test('a long text is parted between its characters, however many signs make one', async () => {
    await import('../src/parts/direction');
    const family = '\u{1f468}\u200d\u{1f469}\u200d\u{1f467}', flag = '\u{1f1e9}\u{1f1ea}', wave = '\u{1f44b}\u{1f3fd}';
    const charactersOf = (text: string) => [...new Intl.Segmenter().segment(text)].map(({segment}) => segment);
    for (const text of [family, flag, wave, 'e\u0301'].map(one => `Hi!${one.repeat(500)}`)) {
        const page = new Node();
        render(createElement(Fragment, null, text), page as unknown as Element);
        deepEqual(page.childNodes.flatMap(({data}) => charactersOf(data)), charactersOf(text));
    }
    const page = new Node(), endless = '\u{1f468}\u200d'.repeat(5000);
    render(createElement(Fragment, null, endless), page as unknown as Element);
    const drawn = page.childNodes.map(({data}) => data);
    deepEqual([drawn.join(''), drawn.filter(part => part.length > 300)], [endless, []]);
});
