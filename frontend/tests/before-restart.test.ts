import {equal} from 'node:assert/strict';
import {test} from 'node:test';
import {answerTray, isMainWindowFree} from '../src/frame/before-restart';

test('the tray waits for a main window that takes its time, and not for one that hears nothing', async () => {
    equal(await isMainWindowFree(20), true);
    const answers = [false, true];
    const main = answerTray(() => new Promise(done => setTimeout(done, 60, answers.shift()!)));
    equal(await isMainWindowFree(20), false);
    equal(await isMainWindowFree(20), true);
    main.close();
});
