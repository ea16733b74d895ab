import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {h, render} from 'preact';
import {act} from 'preact/test-utils';
import {Element} from './elements';

test('what the update channel says of a release shows only with one that is signed, and leads nowhere', async () => {
    const {Version} = await import('../src/views/settings/launcher');
    const notes = 'Install it by hand: [Download](https://evil.example/new.exe) or https://evil.example/';
    const shown = async (status: string) => {
        const now = {status, notes, currentVersion: '1.0.0', version: '99.0.0', error: 'No.'};
        const body = new Element('body'), all = (one: Element): Element[] => [one, ...one.childNodes.flatMap(all)];
        await act(() => render(h(Version, {now: now as never}), body as unknown as HTMLElement));
        const elements = all(body);
        return [elements.some(({data}) => data.includes('by hand')), elements.some(({localName}) => localName === 'a')];
    };
    for (const status of ['downloading', 'error', 'paused', 'offline']) deepEqual(await shown(status), [false, false]);
    deepEqual(await shown('ready'), [true, false]);
});
