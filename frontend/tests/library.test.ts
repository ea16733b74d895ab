import {deepEqual, equal, ok} from 'node:assert/strict';
import {test} from 'node:test';
import {keepEqual} from '../src/core/equal';
import type {Entry, Job, Release} from '../src/core/records';
import {ago, clock, date, duration, size} from '../src/core/words';
import {projects, search, type Project} from '../src/library/catalogue';
import {canInstall, isHeld, isOvertaken, secondsLeft, serverWait, share, updateFor} from '../src/library/jobs';
import {unchecked} from '../src/library/unchecked';

const project = (title: string, more: Partial<Project> = {}): Project =>
    ({id: title.toLowerCase(), title, category: 'Games', status: 'available', ...more});

test('a search finds every word anywhere, and the best title first', () => {
    const list = [
        project('Zelda Tools'), project('The Legend of Zelda', {original: 'Nintendo 64'}),
        project('Ocarina', {genre: 'Zelda-like'}), project('Zelda'), project('Pokémon Mini'),
    ];
    const titles = (query: string) => search(list, query).map(({title}) => title);
    deepEqual(titles(' zelda '), ['Zelda', 'Zelda Tools', 'The Legend of Zelda', 'Ocarina']);
    deepEqual(titles('64 zel'), ['The Legend of Zelda']);
    deepEqual(titles('POKEMON'), ['Pokémon Mini']);
    deepEqual(titles('zelda xbox'), []);
    equal(search(list, '  '), list);
});

test('a search finds what players type, and nothing in the middle of words', () => {
    const list = [
        project('PCSX2', {original: 'PlayStation 2'}), project('SameBoy', {original: 'Game Boy'}),
        project('OpenMW', {genre: 'Role-playing', requirements: 'The data of The Elder Scrolls III: Morrowind'}),
        project('2 Ship', {text: 'A port of Majora\'s Mask'}), project('RBDOOM', {text: 'Doom 3: BFG Edition'}),
        project('Widelands', {text: 'Lands and islands'}),
        project('DuckStation', {original: 'PlayStation'}), project('ares', {text: 'From the NES to the Mega Drive'}),
        project('Yamagi Quake II'), project('Crispy', {text: 'Doom 2, Hexen'}), project('Vice'),
    ];
    const found: Record<string, string[]> = {
        'ps2': ['PCSX2'], 'gameboy': ['SameBoy'], 'rpg': ['OpenMW'], 'elder scrolls': ['OpenMW'],
        'majoras mask': ['2 Ship'], 'majora\'s': ['2 Ship'], 'doom3': ['RBDOOM'], 'nds': [], 'lands': ['Widelands'],
        'ps one': ['DuckStation'], 'playstation 1': ['DuckStation'], 'genesis': ['ares'],
        'quake 2': ['Yamagi Quake II'], 'quake ii': ['Yamagi Quake II'], 'quake 3': [], 'doom ii': ['Crispy'],
        'quake i': ['Yamagi Quake II'],
        'vi': ['Vice'], '(': list.map(one => one.title),
    };
    for (const [query, titles] of Object.entries(found))
        deepEqual(search(list, query).map(({title}) => title), titles, query);
});

test('a search finds a title by the letters that players type for its own', () => {
    const list = ['KIZIL ELMA', 'Οδύσσεια', 'Łódź', 'Straße', 'Smørrebrød'].map(title => project(title));
    const typed = ['kızıl', 'kizil', 'ΟΔΥΣ', 'οδυς', 'lodz', 'strasse', 'smorrebrod'];
    deepEqual(typed.map(query => search(list, query)[0]?.title),
        ['KIZIL ELMA', 'KIZIL ELMA', 'Οδύσσεια', 'Οδύσσεια', 'Łódź', 'Straße', 'Smørrebrød']);
});

test('a search finds what is said of a project, and games that have none', () => {
    const port = project('Ghostship', {text: 'A port of Super Mario 64'});
    const games = [{title: 'Renamed', project: port}, {title: 'Mario at home'}, {title: 'Other'}];
    deepEqual(search(games, 'mario').map(({title}) => title), ['Mario at home', 'Renamed']);
    deepEqual(search([project('Other'), port], 'mario 64'), [port]);
});

test('a search takes whatever was pasted into it, and any title', () => {
    const accents = project('\u0301\u0323'.repeat(150_000) + 'Café');
    deepEqual(search([project('Other'), accents], 'cafe'), [accents]);
    for (const pasted of ['a', 'a ', '\u0301\u0323a']) deepEqual(search([accents], pasted.repeat(100_000)), []);
});

test('a project can be installed when its release has a file for it, or is still to be looked up', () => {
    const release = (managed: boolean) => ({assets: [{managed}]}) as unknown as Release;
    const reviewed = project('a', {mode: 'engine', reviewed: true});
    deepEqual([canInstall(reviewed), canInstall(reviewed, release(true)), canInstall(reviewed, release(false))],
        [true, true, false]);
    deepEqual([canInstall({...reviewed, mode: 'manual'}), canInstall({...reviewed, reviewed: undefined})],
        [false, false]);
});

test('a new snapshot keeps every part that did not change', () => {
    interface State { games: Record<string, {tags: string[]}>; running: {id: number}[] }
    const old: State = {games: {a: {tags: ['x']}, b: {tags: []}}, running: [{id: 1}]};
    const same = keepEqual(old, structuredClone(old));
    equal(same, old);
    const next = keepEqual(old, {games: {a: {tags: ['x']}, b: {tags: ['y']}}, running: []} as State);
    equal(next.games.a, old.games.a);
    ok(next !== old && next.games !== old.games && next.running !== old.running);
    deepEqual(next, {games: {a: {tags: ['x']}, b: {tags: ['y']}}, running: []});
    deepEqual(keepEqual({a: undefined}, {b: undefined}), {b: undefined});
    deepEqual(keepEqual([1, 2], {0: 1, 1: 2}), {0: 1, 1: 2});
});

test('an update is a release that none of whose files is installed', () => {
    const file = {id: 7, managed: true, sha256: 'aa', dependency: null};
    const release = (...assets: object[]) => ({releaseId: 3, tag: 'v3', assets}) as unknown as Release;
    const updates = {hold: false};
    const entry = {releaseId: 3, assetId: 7, packageSha256: 'aa', dependencySha256: null, updates} as unknown as Entry;
    equal(updateFor(entry, release(file)), undefined);
    equal(updateFor(entry, release({...file, managed: false, sha256: 'bb'})), undefined);
    equal(updateFor(entry, release({...file, id: 6}, file)), undefined);
    equal(updateFor(entry, undefined), undefined);
    equal(updateFor({...entry, packageSha256: null}, release(file)), undefined);
    equal(updateFor({...entry, releaseId: 2}, release(file))?.id, 7);
    equal(updateFor(entry, release({...file, sha256: 'bb'}))?.id, 7);
    equal(updateFor(entry, release({...file, dependency: {sha256: 'cc'}}))?.id, 7);

    const tagged = (packageVersion: string, tag: string) =>
        updateFor({...entry, releaseId: 2, packageVersion}, {...release(file), tag})?.id;
    deepEqual([tagged('v149', 'v148'), tagged('v1.10', ' V1.9.2'), tagged('1.2.0', '1.2')], [undefined, undefined, 7]);
    deepEqual([tagged('v149', 'v150'), tagged('latest', 'latest'), tagged('v149', '2024.1'), tagged('2-a', '1-a')],
        [7, 7, 7, 7]);                                        // nobody can tell which is newer

    const held = {...entry, updates: {hold: true}} as unknown as Entry;
    const job = (releaseId: number) => ({release: {releaseId}, asset: file}) as unknown as Job;
    equal(updateFor({...held, releaseId: 2}, release(file)), undefined);
    deepEqual([isHeld(job(4), held), isHeld(job(3), held), isHeld(job(4), entry), isHeld(job(4))],
        [true, false, false, false]);                         // the installed version can be repaired

    const failed = (releaseId: number) => ({...job(releaseId), status: 'failed'}) as Job;
    const newest = {...release(file), releaseId: 5};
    deepEqual([failed(4), failed(5), failed(3), job(4)].map(one => isOvertaken(one, newest, entry)),
        [true, false, false, false]);
    deepEqual([isOvertaken(failed(4), newest), isOvertaken(failed(4)), isOvertaken(failed(4), newest, held)],
        [true, false, false]);
});

test('a download tells how far it is, and never more than it knows', () => {
    const job = (more: Partial<Job>) =>
        ({status: 'downloading', downloaded: 50, total: 200, speed: 10, progress: 0, ...more}) as Job;
    deepEqual([share(job({})), secondsLeft(job({}))], [0.25, 15]);
    deepEqual([share(job({total: 0})), share(job({downloaded: 300}))], [0, 1]);
    deepEqual([share(job({status: 'extracting', progress: 40})), share(job({status: 'verifying'}))], [0.4, undefined]);
    deepEqual([secondsLeft(job({speed: 0})), secondsLeft(job({status: 'paused'}))], [undefined, undefined]);
});

test('a download tells until when the server asked to wait, and nothing of its own few seconds', () => {
    const job = (status: Job['status'], nextAt: number) => ({status, retry: {attempts: 0, nextAt}}) as Job;
    deepEqual([job('queued', 900_000), job('scheduled', 900_000), job('scheduled', 15_000), job('failed', 900_000)]
        .map(one => serverWait(one, 0)), [900_000, 900_000, undefined, undefined]);
});

test('numbers and times read well at their borders', () => {
    deepEqual([0, 999, 1000, 1_500_000, 99_950_000, 2_500_000_000].map(size),
        ['0 bytes', '999 bytes', '1 KB', '1.5 MB', '100 MB', '2.5 GB']);
    deepEqual([0, 59, 60, 3599, 3600, 5400, 36_000, 3_600_000].map(duration),
        ['0 s', '59 s', '1 min', '1 h', '1 h', '1 h 30 min', '10 h', '1000 h']);
    const noon = new Date(2026, 4, 20, 12).getTime(), hour = 3_600_000;
    deepEqual([0, 11, 13, 48, 300].map(hours => ago(noon - hours * hour, noon)),
        ['just now', 'today, 01:00', 'yesterday, 23:00', '2 days ago', '8 May 2026']);
});

test('a date is read as services write it, and what is none is left out', () => {
    deepEqual(date('2026-12-01t12:00:00z'), '1 Dec 2026');
    for (const odd of ['soon', '', '2026-13-01']) deepEqual([date(odd), ago(odd)], ['', '']);
    deepEqual([clock(1e300), ago(NaN)], ['', '']);
});

test('what keeps many games from being checked is said once, with their titles', () => {
    projects.value = [project('SDL Sopwith', {id: 'sdl-sopwith'})];
    const away = 'Could not reach GitHub.';
    deepEqual(unchecked([`SDL Sopwith: ${away}`, 'ares: GitHub returned HTTP 502.', `sdl-sopwith: ${away}`,
        ...['b', 'c', 'd', 'e'].map(id => `${id}: ${away}`), 'Stopped: offline mode was enabled.', 'Library busy.']), [
        `SDL Sopwith, b, c and 2 others: ${away}`, 'ares: GitHub returned HTTP 502.',
        'Stopped: offline mode was enabled.', 'Library busy.',
    ]);
    projects.value = [];
});
