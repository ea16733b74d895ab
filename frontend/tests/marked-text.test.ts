import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {createElement, render} from 'preact';
import {Element} from './elements';

test('the dots of a list stand where its first letter is read from, which the view is not left to look for', async () => {
    const {MarkedText} = await import('../src/parts/marked-text');
    const lists = {
        '- one\n- שתיים': 'ltr', '1. 12\n2. **אחת**\n3. three': 'rtl', '- \n- \n': 'ltr',
        '- https://tolvu.example/one\n- [1](https://tolvu.example/two)\n- אחת': 'rtl',
        '- [one](https://tolvu.example/one)\n- אחת': 'ltr',
    };
    const directions = Object.keys(lists).map(text => {
        const page = new Element('body');
        render(createElement(MarkedText, {text}), page as never);
        return page.childNodes[0].childNodes.map(({dir}) => dir);
    });
    deepEqual(directions, Object.values(lists).map(direction => [direction]));
});
