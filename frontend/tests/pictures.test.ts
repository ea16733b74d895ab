import {signal} from '@preact/signals';
import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import type {PictureReport} from '../src/core/records';
import {saveTuning} from '../src/library/pictures';

const answerWith = (answer: (command: string, args: any) => Promise<Response>) => Object.assign(globalThis, {
    window: {},
    fetch: (address: string, {body}: {body: string}) => answer(address.replace('/ipc/', ''), JSON.parse(body)),
});

test('two changes of a tuning at once both hold', async () => {
    const report = signal({settings: {experimentalTuning: {localTone: 1, toggleKey: 'F6'}}} as PictureReport);
    answerWith(async (_, {tuning}) => new Response(JSON.stringify({settings: {experimentalTuning: tuning}})));
    await Promise.all([saveTuning('boats', report, {localTone: 2}), saveTuning('boats', report, {toggleKey: 'F7'})]);
    deepEqual(report.value.settings.experimentalTuning, {localTone: 2, toggleKey: 'F7'});
});
