/// What a release of these says is how they are installed: no news for whoever has them.
const toldToInstall = ['dolphin', 'openttd', 'retroarch'];

/// What is new in a game's release, or nothing.
export const notesOf = (gameId: string, body = '', isInstalled = true) =>
    (isInstalled && toldToInstall.includes(gameId) ? '' : body.trim());
