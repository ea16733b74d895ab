import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {h, render} from 'preact';
import {Element} from './elements';

test('a link reads as its words do, and an address from left to right in any script', async () => {
    const {Outward} = await import('../src/parts/links');
    const boats = '\u05e1\u05d9\u05e8\u05d5\u05ea', to = `https://www.${boats}.example/a`;
    const texts = [`${boats} (2)`, to, `${boats}.example/a`];
    const body = new Element('body');
    render(texts.map(text => h(Outward, {to, children: text})), body as unknown as HTMLElement);
    deepEqual(body.childNodes.map(({dir}) => dir), ['', 'ltr', 'ltr']);
});
