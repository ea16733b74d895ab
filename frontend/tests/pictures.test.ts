import {signal} from '@preact/signals';
import {deepEqual, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import type {PictureReport} from '../src/core/records';
import {cancelUpgrade, saveTuning, upgrade, upgrading} from '../src/library/pictures';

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

test('who cancels newer libraries is not told that they were interrupted', async () => {
    let interrupt = () => {};
    const interrupted = new Promise<Response>(done => {
        interrupt = () => done(new Response('Interrupted.', {status: 500}));
    });
    answerWith(async command => {
        if (command === 'exe_rtx_apply_dlss_upgrade') return interrupted;
        interrupt();                                          // its answer comes before that of the cancelling
        await new Promise(done => setTimeout(done, 5));
        return new Response('null');
    });
    const upgraded = upgrade('boats');
    deepEqual(upgrading.value, ['boats']);
    await cancelUpgrade('boats');
    await upgraded;
    deepEqual(upgrading.value, []);

    answerWith(async () => new Response('No connection.', {status: 500}));
    await rejects(() => upgrade('boats'), {message: 'No connection.'});
    deepEqual(upgrading.value, []);
});
