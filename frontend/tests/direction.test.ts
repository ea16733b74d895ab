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

test('a letter under thousands of marks, which would keep the window busy, is drawn with a few', async () => {
    await import('../src/parts/direction');
    const page = new Node(), marks = '\u0301\u0323';
    render(createElement(Fragment, null, `e${marks.repeat(150_000)} Zoe\u0308`), page as unknown as Element);
    deepEqual(page.childNodes[0].data, `e${marks.repeat(15)} Zoe\u0308`);
});
