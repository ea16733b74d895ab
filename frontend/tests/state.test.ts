import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import {Refusal} from '../src/core/api';
import {account, choicesOf, choose, entries, follow, isLoaded, preferences, refresh, settled} from '../src/core/state';
import {soon} from './soon';

test('the library is asked for once when somebody has signed in, and its releases come again with what is new', async () => {
    const asked: boolean[] = [], downloads: object[] = [], page = new EventTarget();
    const running = [{gameId: 'doom', seconds: 1}];            // so that it is looked at more often from then on
    const fetch = async (address: string, {body}: {body: string}) => {
        if (address !== '/ipc/snapshot') return Response.json(account.value);
        const {includeReleases} = JSON.parse(body), releases = includeReleases ? {} : null;
        asked.push(includeReleases);
        return Response.json({entries: [], preferences: {}, running, downloads, releases});
    };
    Object.assign(globalThis, {
        window: page, fetch, document: page, addEventListener: page.addEventListener.bind(page),
    });
    const lookAgain = async () => {
        const before = asked.length;
        await soon(() => page.dispatchEvent(new Event('focus')) && asked.length > before);
        await new Promise(done => setTimeout(done, 20));
    };
    const become = (phase: string) => void (account.value = {phase} as typeof account.value);
    become('signed-in');
    follow();
    await soon(() => isLoaded.value);
    await new Promise(done => setTimeout(done, 20));
    deepEqual(asked, [true]);
    downloads.push({id: 'a', status: 'complete'});
    for (let look = 0; look < 3; ++look) await lookAgain();
    deepEqual(asked, [true, false, true, false]);
    become('signed-out');
});

test('changes that are made at once all hold, and so does what the core changed meanwhile', async () => {
    let game = {notes: '', favorite: false, collections: ['a'], cover: ''};
    const answers = {
        set_game_preferences: ({value}: {value: typeof game}) => void (game = value),
        snapshot: () => ({preferences: {games: {doom: game}}, running: [], downloads: [], releases: null}),
    };
    const fetch = async (address: string, {body}: {body: string}) => {
        const answer = answers[address.replace('/ipc/', '') as keyof typeof answers](JSON.parse(body));
        return new Response(JSON.stringify(answer ?? null));
    };
    Object.assign(globalThis, {window: {}, fetch});
    await refresh();
    game = {...game, cover: 'chosen just now'};
    await Promise.all([
        choose('doom', {notes: 'at the gate'}),
        choose('doom', {favorite: true}),
        choose('doom', ({collections}) => ({collections: [...collections, 'b']})),
        choose('doom', ({collections}) => ({collections: [...collections, 'c']})),
    ]);
    await settled();
    deepEqual(game, {notes: 'at the gate', favorite: true, collections: ['a', 'b', 'c'], cover: 'chosen just now'});
    deepEqual(choicesOf('doom'), game);
});

test('the core tells only what changed, and the rest stays', async () => {
    const [doom, quake] = [{notes: 'a'}, {notes: 'b'}], revisions = {discoveryOwner: 'me', preferences: 1};
    const whole = {
        revisions, entries: [{gameId: 'doom'}], downloads: [], notifications: {items: []}, running: [],
        preferences: {games: {doom, quake}, activity: {doom: {launches: 1}}, collections: []},
    };
    const news = {
        ...whole, entries: null, downloads: null, notifications: null, revisions: {...revisions, preferences: 2},
        preferences: {games: {quake: {notes: 'c'}}, activity: {}, collections: [{id: 'new'}]},
    };
    const answers = [whole, news, {...news, preferences: null}], known: unknown[] = [];
    const fetch = async (_: string, {body}: {body: string}) => {
        known.push(JSON.parse(body).revisions);
        return Response.json(answers[known.length - 1]);
    };
    Object.assign(globalThis, {window: {}, fetch});
    for (let time = 0; time < 3; ++time) await refresh();
    deepEqual(known.slice(1), [revisions, news.revisions]);
    deepEqual(entries.value, whole.entries);
    deepEqual(preferences.value, {
        games: {doom, quake: {notes: 'c'}}, activity: whole.preferences.activity, collections: [{id: 'new'}],
    });
});

test('a choice shows at once, and is taken back when the core refuses it', async () => {
    let answer = (_: Response) => {};
    const snapshot = {preferences: {games: {doom: {favorite: false}}}, running: [], downloads: [], releases: null};
    const fetch = async (address: string) => (address.endsWith('snapshot') ? Response.json(snapshot)
        : new Promise<Response>(done => (answer = done)));
    Object.assign(globalThis, {window: {}, fetch});
    await refresh();
    const refused = choose('doom', {favorite: true}).catch(refusal => refusal.message);
    equal(choicesOf('doom').favorite, true);
    await new Promise(done => setTimeout(done, 10));
    answer(Response.json('Library busy.', {status: 400}));
    equal(await refused, 'Library busy.');
    equal(choicesOf('doom').favorite, false);
});

test('a session that ends without a word does not leave the player before a dead library', async () => {
    const answers: Record<string, [number, unknown]> = {
        snapshot: [400, 'Sign in to Tolvu before using your library.'],
        native_auth_status: [200, {phase: 'offline'}],
    };
    const fetch = async (address: string) => {
        const [status, answer] = answers[address.replace('/ipc/', '')];
        return new Response(JSON.stringify(answer), {status});
    };
    Object.assign(globalThis, {window: {}, fetch});
    await refresh();
    deepEqual(account.value, {phase: 'offline'});
});

test('a refusal with a code is read as its sentence', () => {
    const told = (text: string) => [new Refusal(text).message, new Refusal(text).code];
    const changed = '{"code":"account_changed","message":"The connected account changed.","status":409}';
    deepEqual(told(changed), ['The connected account changed.', 'account_changed']);
    for (const text of ['Library busy.', '{a brace}', '{"code":"x"}']) deepEqual(told(text), [text, '']);
});
