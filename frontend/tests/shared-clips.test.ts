import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import './elements';

test('a film is not heard once its dialog has to wait', async () => {
    const {show} = await import('../src/parts/film');
    const dialog = new EventTarget(), heard: string[] = [];
    const video = {closest: () => dialog, pause: () => heard.push('rests'), removeAttribute() {}, load() {}};
    const leave = show(video as unknown as HTMLVideoElement);
    dialog.dispatchEvent(new Event('close'));
    leave();
    dialog.dispatchEvent(new Event('close'));
    deepEqual(heard, ['rests']);
});
