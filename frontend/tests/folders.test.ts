import {deepEqual} from 'node:assert/strict';
import {readdirSync, readFileSync} from 'node:fs';
import {test} from 'node:test';

/// The folders of the pages. What stands further down may import what stands above it here, never the reverse.
const order = [
    'core',                 // how pages ask the program, and what it tells them
    'cover',                // the drawn covers
    'parts',                // buttons, fields, dialogs, messages: whatever knows nothing of games
    'library',              // what is known of games and done with them
    'game-parts',           // what shows a game, its downloads and its other work on many pages
    'captures',             // screenshots and films: shown, cut and exported
    'chat',
    'community',
    'marketplace',
    'session',              // the ways in and out: signing in and out, quitting
    'views',                // the other pages of the main window, and the dialogs that several of them open
    'views/game',
    'views/settings',
    'views/overlay',
    'frame',                // what stands around the pages of the main window, and what it follows
    'pages',                // where the script of each window begins
];

const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')));

test('imports between folders point one way', () => {
    const sources = readdirSync('src', {recursive: true}).filter(path => /(?<!\.d)\.tsx?$/.test(path));
    deepEqual([...new Set(sources.map(folderOf))].sort(), [...order].sort());
    const upward = sources.flatMap(source =>
        [...readFileSync(`src/${source}`, 'utf8').matchAll(/\b(?:from|import)[\s(]*['"`](\.[^'"`]+)/g)]
            .map(([, target]) => new URL(target, `file:///${source}`).pathname.slice(1))
            .filter(target => order.indexOf(folderOf(target)) > order.indexOf(folderOf(source)))
            .map(target => `${source} imports ${target}`));
    deepEqual(upward, []);
});

test('a line is cut short by the attribute that finds its end in every script, never by a sheet of its own', () => {
    const sheets = readdirSync('src', {recursive: true}).filter(path => path.endsWith('.css'));
    deepEqual(sheets.filter(path => readFileSync(`src/${path}`, 'utf8').includes('text-overflow')), ['style.css']);
});
