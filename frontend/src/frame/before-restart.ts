// The tray's menu restarts the launcher too. What the player was writing stands in the main window, which gets to save
// it first, and asks when something would be lost.

const line = () => new BroadcastChannel('before a restart');
const question = 'May the launcher restart?', heard = 'One moment.';

/// In the main window. To save what was written may take a while.
export function answerTray(isFree: () => Promise<boolean>) {
    const tray = line();
    tray.onmessage = async ({data}) => {
        if (data !== question) return;
        tray.postMessage(heard);
        tray.postMessage(await isFree());
    };
    return tray;
}

/// In the tray's menu. A page that hears nothing has nothing to save any more.
export async function isMainWindowFree(patience = 3000): Promise<boolean> {
    const main = line();
    const answer = new Promise<boolean>(done => {
        const silence = setTimeout(done, patience, true);
        main.onmessage = ({data}) => (data === heard ? clearTimeout(silence) : done(data));
    });
    main.postMessage(question);
    return answer.finally(() => main.close());
}
