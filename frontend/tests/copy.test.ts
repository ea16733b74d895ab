import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {window} from './elements';

test('a path that is copied leads where it says, and every other text is copied as it is', async () => {
    await import('../src/parts/copy');
    const {path} = await import('../src/core/words');
    /// Null where the view copies by itself.
    const copied = (selected: string) => {
        let text = '';
        const clipboardData = {setData: (_: string, copied: string) => void (text = copied)};
        Object.assign(globalThis, {getSelection: () => selected});
        const event = Object.assign(new Event('copy', {cancelable: true}), {clipboardData});
        return window.dispatchEvent(event) ? null : text;
    };
    const khmer = 'ភាសា\u200bខ្មែរ';
    deepEqual([copied(`${khmer}: ${path('/home/robin/Games')}`), copied(path('C:\\Games')), copied(khmer)],
        [`${khmer}: /home/robin/Games`, 'C:\\Games', null]);
});
