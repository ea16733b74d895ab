import {deepEqual, ok, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import {localStorage} from './local-storage';
import {soon} from './soon';

/// As much of a window as modules ask for while they load.
class Nothing {
    observe() {}
}
const window = Object.assign(new EventTarget(), {
    location: {hash: ''}, ResizeObserver: Nothing,
    document: {documentElement: {classList: new Set()}, fonts: {load: async () => {}}, querySelectorAll: () => []},
});
Object.assign(globalThis, {window, localStorage}, window, {addEventListener: window.addEventListener.bind(window)});

/// For what is not to happen.
const pause = () => new Promise(done => setTimeout(done, 20));

test('a link that came too early leaves nothing behind that follows every message', async () => {
    const {receive} = await import('../src/frame/arrivals');
    const {account} = await import('../src/core/state');
    const {tell, told} = await import('../src/parts/toast');
    let asked = 0;
    const fetch = async () => {
        ++asked;
        return new Response(JSON.stringify('Sign in first.'), {status: 400});
    };
    Object.assign(globalThis, {fetch});
    receive();
    window.dispatchEvent(new Event('tolvu:tolvu-library-navigation'));
    await soon(() => told.value.length > 0);
    deepEqual(told.value.map(({text}) => text), ['Sign in first.']);
    account.value = {phase: 'offline'} as typeof account.value;
    await pause();
    asked = 0;
    tell('Paper Boats is uninstalled.');
    await pause();
    deepEqual(asked, 0);
    told.value = [];
    window.dispatchEvent(new Event('tolvu:tolvu-library-navigation'));
    await soon(() => told.value.length > 0);
    deepEqual([asked, told.value.map(({text}) => text)], [0, ['This opens as soon as you are online.']]);
    told.value = [];
});

test('shortcuts and links that came before the player was known are taken each time they are', async () => {
    const {receive} = await import('../src/frame/arrivals');
    const {account} = await import('../src/core/state');
    let shortcuts: string[] = [], played: string[] = [];
    const answers: Record<string, () => unknown> = {
        take_social_library_target: () => null,
        play_pending_library_shortcut: () => {
            if (!shortcuts.length) return null;
            played.push(shortcuts.shift()!);
            return {error: null};
        },
    };
    const fetch = async (address: string) => {
        const answer = answers[address.replace('/ipc/', '')];
        return answer ? new Response(JSON.stringify(answer())) : new Response('""', {status: 400});
    };
    Object.assign(globalThis, {fetch});
    const become = (phase: string) => void (account.value = {phase} as typeof account.value);
    receive();
    for (const phase of ['signed-in', 'offline']) {
        shortcuts = ['doom', 'quake'];
        played = [];
        become('signed-out');
        await pause();
        deepEqual(played, []);
        become(phase);
        await soon(() => !shortcuts.length);
        await pause();                                        // they are asked for until there is none
        deepEqual(played, ['doom', 'quake']);
    }
});

test('who uses the shortcut of a game that runs is told just that', async () => {
    const {receive} = await import('../src/frame/arrivals');
    const {account} = await import('../src/core/state');
    const {told} = await import('../src/parts/toast');
    const errors = ['Close the tracked game before changing its files.', 'Library busy.'];
    const fetch = async (address: string) => Response.json(
        address.endsWith('play_pending_library_shortcut') && errors.length ? {error: errors.shift()} : null);
    Object.assign(globalThis, {fetch});
    account.value = {phase: 'signed-out'} as typeof account.value;
    told.value = [];
    receive();
    account.value = {phase: 'signed-in'} as typeof account.value;
    await soon(() => told.value.length > 1);
    deepEqual(told.value.map(({text}) => text), ['This game is running already.', 'Library busy.']);
    told.value = [];
});

test('links lead to the very thing that they name', async () => {
    const {receive} = await import('../src/frame/arrivals');
    const {account} = await import('../src/core/state');
    receive();
    account.value = {phase: 'signed-in'} as typeof account.value;
    for (const [screen, value, expected] of [
        ['game-rtx', 'boats', '/game/boats/launch/picture'], ['people', 'mira-lund', '/person/mira-lund'],
        ['section', 'profile', '/person'], ['guides', 'boats', '/community/guides/boats'],
        ['guide-edition', {id: 'a', edition: null}, '/guide/a'], ['catalogue-creator', '12', '/creator/12'],
        ['guide-edition', {id: 'a', edition: 7}, '/guide/id=a&edition=7'], ['creator', 'mira', '/creator/handle=mira'],
        ['discussion', {threadId: 'a', postId: null}, '/discussion/a'],
        ['discussion', {threadId: 'a', postId: 'b'}, '/discussion/a/b'],
        ['community-group', {groupId: 'a', section: 'events', itemId: 'b'}, '/group/a/b'],
        ['community-group', {groupId: 'a', section: 'events', itemId: ''}, '/group/a/events'],
        ['community-group', {groupId: 'a', section: 'overview', itemId: ''}, '/group/a'],
        ['playtest-round', {gameId: 'boats', campaignId: 'a'}, '/playtest/gameId=boats&campaignId=a'],
        ['playtest-invitation', {gameId: 'boats', invitationId: 'a'}, '/playtest/gameId=boats&invitationId=a'],
        ['inbox', 'discussions', '/community/discussions'], ['private-preview', 'a', '/preview/a'],
    ] as const) {
        const fetch = async (address: string) =>
            Response.json(address.endsWith('take_social_library_target') ? {screen, value} : null);
        Object.assign(globalThis, {fetch});
        window.dispatchEvent(new Event('tolvu:tolvu-library-navigation'));
        await soon(() => window.location.hash === expected);
        deepEqual(window.location.hash, expected);
    }
});

test('the service is asked by all that an address names', async () => {
    const {askItem} = await import('../src/community/items');
    const {addressBy, creators, guides, people, playtests} = await import('../src/community/areas');
    const asked: unknown[] = [];
    const fetch = async (_: string, {body}: {body: string}) => {
        asked.push(Object.values(JSON.parse(body)));
        return Response.json({item: {id: 'a', title: 'Boats'}});
    };
    Object.assign(globalThis, {fetch});
    for (const [area, names, ...question] of [
        [guides, {id: 'a', edition: '7'}, 'detail', {id: 'a', edition: '7'}], [guides, {id: 'a'}, 'detail', {id: 'a'}],
        [playtests, {gameId: 'x', invitationId: 'a'}, 'game', {gameId: 'x', invitationId: 'a'}],
        [playtests, {id: 'a'}, 'game', {campaignId: 'a'}], [creators, {handle: 'mira'}, 'space', {handle: 'mira'}],
        [creators, {id: '12'}, 'catalogue-profile', {id: '12'}], [people, {id: 'mira'}, 'profile', {handle: 'mira'}],
    ] as const) {
        await askItem(area, addressBy(area, names).split('/')[2]);
        deepEqual(asked.pop(), question);
    }
});

/// The locks of all windows.
const held: {name: string}[] = [];
const locks = {
    query: async () => ({held}),
    request: async (name: string, _: object, hold: () => Promise<void>) => {
        const lock = {name};
        held.push(lock);
        await hold();
        held.splice(held.indexOf(lock), 1);
    },
};
Object.defineProperty(globalThis, 'navigator', {value: {locks}});

test('a film is not heard once its window has closed behind the icon of the tray', async () => {
    const {closeWindow} = await import('../src/session/quit');
    const film = {isHeard: true, pause: () => (film.isHeard = false)};
    const fetch = async () => Response.json(null), {querySelectorAll} = window.document;
    Object.assign(globalThis, {fetch});
    Object.assign(window.document, {querySelectorAll: () => [film]});
    await closeWindow();
    deepEqual(film.isHeard, false);
    Object.assign(window.document, {querySelectorAll});
});

test('every way to quit or restart asks first when something would stop or be lost, and else not', async () => {
    const {closeWindow, quit, restartToUpdate} = await import('../src/session/quit');
    const {forget, write} = await import('../src/community/written');
    const {coming} = await import('../src/library/free-episodes');
    const {saving} = await import('../src/captures/exports');
    await Promise.all([import('../src/library/downloads'), import('../src/library/game-work')]);
    let downloads: {status: string}[], backup = '', asked: string[];
    const snapshot = () =>
        ({preferences: {settings: {closeToTray: false}, games: {}, activity: {}}, downloads, running: [], entries: [],
            webGaming: {pinnedGames: []}, releases: null});
    const answers: Record<string, () => unknown> = {
        snapshot, game_work: () => [{kind: 'backup', gameId: 'boats', state: backup}],
        launcher_update_status: () => ({restartBlocked}),
    };
    let restartBlocked: string | null = null;
    const fetch = async (address: string) => {
        const command = address.replace('/ipc/', '');
        if (!answers[command]) asked.push(command);
        return new Response(JSON.stringify(answers[command]?.() ?? null));
    };
    Object.assign(globalThis, {fetch});
    for (const [status, state, more, isFree] of [
        ['paused', 'complete', '', true], ['downloading', 'complete', '', false], ['paused', 'running', '', false],
        ['paused', 'complete', 'text', false], ['paused', 'complete', 'episode', false],
        ['paused', 'complete', 'film', false],
    ] as const) {
        backup = state;
        coming.value = more === 'episode' ? ['devilutionx'] : [];
        saving.value = more === 'film' ? {gameId: 'boats', done: 0, total: 0} as typeof saving.value : null;
        if (more === 'text') write('new', {text: 'Which?'});
        for (const [leave, command] of [
            [quit, 'quit_launcher'], [closeWindow, 'quit_launcher'], [restartToUpdate, 'launcher_update_restart'],
        ] as const) {
            downloads = [{status}];
            asked = [];
            await leave();
            deepEqual(asked, isFree ? [command] : []);
        }
        forget('new');
    }
    restartBlocked = 'Close tracked games before restarting to update.';
    asked = [];
    await rejects(restartToUpdate, {message: restartBlocked});
    deepEqual(asked, []);
});

test('a question that comes from elsewhere leaves the open dialog to the player, and is asked once', async () => {
    const {ask, closeDialog, isCovered, numberOfShown} = await import('../src/parts/dialog');
    while (isCovered.value) closeDialog();
    ask('Add a game', 'Title');
    const {value: opened} = numberOfShown;
    ask('Quit Tolvu', 'A download is running.');
    ask('Quit Tolvu', 'Two downloads are running.');
    closeDialog();
    deepEqual(numberOfShown.value, opened);
    closeDialog();
    deepEqual(isCovered.value, false);
});

/// What the pages know of the core from now on.
async function learn(news: object) {
    const {refresh} = await import('../src/core/state');
    const snapshot = {
        preferences: {settings: {}, games: {}, activity: {}}, entries: [], running: [], downloads: [],
        notifications: {items: [], enabled: {downloads: true}}, webGaming: {pinnedGames: []}, releases: null, ...news,
    };
    Object.assign(globalThis, {fetch: async () => new Response(JSON.stringify(snapshot))});
    await refresh();
}

test('the launcher looks for updates as it opens for those who want that and have them fetched by hand', async () => {
    const {follower} = await import('../src/core/updates');
    for (const [automatic, checkUpdatesOnStart, expected] of [[false, true, 1], [false, false, 0], [true, true, 0]]) {
        await learn({preferences: {settings: {checkUpdatesOnStart}, games: {}, activity: {}}});
        let checks = 0;
        const fetch = async (address: string) => {
            if (address.endsWith('launcher_update_check')) ++checks;
            return new Response(JSON.stringify({automatic}));
        };
        Object.assign(globalThis, {fetch});
        const follow = follower();
        await follow();
        await follow();
        deepEqual(checks, expected);
    }
});

test('a download that play interrupted is offered again once play holds back nothing any more', async () => {
    const {watchNews} = await import('../src/frame/news');
    const {told} = await import('../src/parts/toast');
    const {waitsForPlay} = await import('../src/library/play');
    const paused = {id: '1', gameId: 'openttd', status: 'paused', wait: 'play'};
    const byPlayer = {...paused, id: '2', gameId: 'doom', wait: undefined};
    const queued = {gameId: 'openttd', status: 'queued'} as Parameters<typeof waitsForPlay>[0];
    const look = async (downloadsWait?: string, ...running: string[]) => {
        await learn({downloadsWait, running: running.map(gameId => ({gameId})), downloads: [paused, byPlayer]});
        return [waitsForPlay(queued), told.value.splice(0).map(({text}) => text)];
    };
    await learn({});
    watchNews();
    const offer = ['The download of openttd waits for you.'];
    deepEqual(await look('play', 'boats'), [true, []]);
    deepEqual(await look(), [false, offer]);
    deepEqual(await look('play', 'boats'), [true, []]);
    deepEqual(await look(undefined, 'boats'), [false, offer]);
    deepEqual(await look(undefined, 'openttd'), [true, []]);
});

test('whatever leaves the shelf of the day moves no other game there', async () => {
    const {shelves} = await import('../src/views/shelves');
    const {releases} = await import('../src/core/state');
    const {projects} = await import('../src/library/catalogue');
    await learn({});
    const names = Array.from({length: 40}, (_, at) => `game ${at}`);
    projects.value = names.map(id =>
        ({id, title: id, category: 'Games', status: 'available', mode: 'engine', reviewed: true}));
    const shown = () => shelves.featured.games().map(({id}) => id), before = shown();
    ok(before.length >= 12);                                  // as many as the first page shows
    releases.value = Object.fromEntries([names[0], before[0]].map(id => [id, {assets: []} as never]));
    deepEqual(shown(), before.slice(1));
});

test('games that need nothing else are proposed first, and what another needs is told when it is installed', async () => {
    const {shelves} = await import('../src/views/shelves');
    const {watchNews} = await import('../src/frame/news');
    const {told} = await import('../src/parts/toast');
    const {projects} = await import('../src/library/catalogue');
    const kinds = [
        ['diablo', 'Games', 'The data of Diablo'], ['ares', 'Emulators', 'Images of your own games'],
        ['bugdom', 'Games', 'The game comes with it'], ['angband', 'Games', undefined],
    ] as const;
    projects.value = kinds.map(([id, category, requirements]) =>
        ({id, title: id, category, requirements, status: 'available', mode: 'engine', reviewed: true}));
    await learn({});
    deepEqual(shelves.featured.games().map(({id}) => id), ['bugdom', 'angband', 'diablo', 'ares']);

    watchNews();
    const profiles = [{id: 'a', name: 'Fast', needsReview: true}, {id: 'b', name: 'Safe', needsReview: false}];
    const end = async (gameId: string, launches = 0, selected?: string) => {
        const preferences = {settings: {}, games: {}, activity: {[gameId]: {launches}}};
        const job = {id: `${gameId} ${launches}`, gameId, origin: 'manual'};
        await learn({preferences, downloads: [{...job, status: 'installing'}]});
        await learn({preferences, downloads: [{...job, status: 'complete'}], selected, profiles});
        await new Promise(done => setTimeout(done));
        const {text, offer} = told.value.at(-1)!;
        return [text, offer?.word];
    };
    deepEqual(await end('diablo'), ['diablo is installed. You need the data of Diablo.', 'Show']);
    deepEqual(await end('diablo', 3), ['diablo is installed.', 'Play']);
    deepEqual(await end('bugdom'), ['bugdom is installed.', 'Play']);
    const {isTaken} = told.value.at(-1)!.offer!, before = isTaken!();
    await learn({running: [{gameId: 'bugdom'}]});
    deepEqual([before, isTaken!()], [false, true]);
    deepEqual(await end('ares'), ['ares is installed.', 'Play']);
    deepEqual(await end('ares', 1, 'b'), ['ares is installed.', 'Play']);
    deepEqual(await end('ares', 2, 'a'), ['ares was updated, and Play uses the profile “Fast” of the version before. Look '
        + 'it over and save it, or choose Default.', 'Launch options']);
});

test('a download of which nothing comes any more has no speed, until something does', async () => {
    const {speed} = await import('../src/library/downloads');
    const wait = globalThis.setTimeout, speeds: number[] = [];
    Object.assign(globalThis, {setTimeout: (act: () => void, time: number) => wait(act, time / 100)});
    for (const downloaded of [5, 6]) {
        await learn({downloads: [{id: '1', gameId: 'doom', status: 'downloading', downloaded, speed: 7}]});
        speeds.push(speed());
        await new Promise(done => wait(done, 60));
        speeds.push(speed());
    }
    Object.assign(globalThis, {setTimeout: wait});
    deepEqual(speeds, [7, 0, 7, 0]);
    await learn({});
});
