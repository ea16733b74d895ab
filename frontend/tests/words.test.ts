import {equal} from 'node:assert/strict';
import {test} from 'node:test';
import {effect} from '@preact/signals';
import {ago} from '../src/core/words';

test('what happened just now did not happen just now a minute later', () => {
    const real = {setInterval, now: Date.now}, began = new Date(2027, 0, 1, 12, 30).getTime();
    let pass = () => {}, shown = '';
    Object.assign(globalThis, {setInterval: (tick: () => void) => void (pass = tick)});
    Date.now = () => began;
    const stop = effect(() => void (shown = ago(began)));
    equal(shown, 'just now');
    Date.now = () => began + 60_000;
    pass();
    equal(shown, 'today, 12:30');
    stop();
    Object.assign(globalThis, {setInterval: real.setInterval});
    Date.now = real.now;
});
