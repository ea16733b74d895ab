// The tray's menu restarts the launcher too. What the player was writing stands in the main window, which gets to save
// it first, and asks when something would be lost.

const line = () => new BroadcastChannel('before a restart');
const question = 'May the launcher restart?';

/// In the main window.
export function answerTray(isFree: () => Promise<boolean>) {
    const tray = line();
    tray.onmessage = async ({data}) => data === question && tray.postMessage(await isFree());
}

/// In the tray's menu. A page that does not answer has nothing to save any more.
export async function isMainWindowFree(): Promise<boolean> {
    const main = line();
    const answer = new Promise<boolean>(done => {
        main.onmessage = ({data}) => done(data);
        setTimeout(done, 3000, true);
    });
    main.postMessage(question);
    return answer.finally(() => main.close());
}
