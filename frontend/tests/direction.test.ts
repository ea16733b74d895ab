import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {createElement, Fragment, render} from 'preact';

/// As much of a page as texts need.
class Node {
    readonly childNodes: Node[] = [];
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
    const page = new Node();
    const texts = ['Sharp \u202etextures', ' by Eve', ' and \u05e0\u05e2\u05de\u05d4\u200f'];
    render(createElement(Fragment, null, ...texts), page as unknown as Element);
    deepEqual(page.childNodes.map(({data}) => data), ['Sharp textures', ' by Eve', ' and \u05e0\u05e2\u05de\u05d4\u200f']);
});
