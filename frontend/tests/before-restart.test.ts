import {equal} from 'node:assert/strict';
import {test} from 'node:test';
import {answerTray, isMainWindowFree} from '../src/frame/before-restart';

test('the tray waits for a main window that takes its time, and not for one that hears nothing', async () => {
    equal(await isMainWindowFree(20), true);
    const answers = [false, true], patience = 500;            // a busy machine may take its time, too
    const main = answerTray(() => new Promise(done => setTimeout(done, patience + 50, answers.shift()!)));
    equal(await isMainWindowFree(patience), false);
    equal(await isMainWindowFree(patience), true);
    main.close();
});
