import {equal, ok} from 'node:assert/strict';
import {test} from 'node:test';
import {draw} from '../src/cover/draw';

const titles = [
    'ares', 'X', '2048', 'Nanosaur II - Hatchling', 'Heroes of Might and Magic II: Engine Recreation (Nightly Build)',
    'Pokémon Übersetzung', '上海アリス', '!!!', '', 'Supercalifragilisticexpialidocious',
    'Donaudampfschifffahrtsgesellschaftskapitän', 'Nobody reads all of this. '.repeat(10_000),
];

test('every title is lettered inside its cover, beside the picture', () => {
    for (const title of titles) {
        const {lines, left, top, frame} = draw(title, 'Games', 300, 400);
        ok(lines.length > 0, title);
        for (const {size, width, baseline} of lines) {
            ok(size > 12, `"${title}" cannot be read`);
            ok(left + width <= 281 && top + baseline <= 381 && top + baseline - size * 0.69 >= 19.9, title);
        }
        const bottom = top + lines.at(-1)!.baseline;
        ok(frame.y >= bottom || frame.y + frame.height <= top, `the picture covers "${title}"`);
        ok(frame.height > 100, `no room is left for the picture of "${title}"`);
    }
});

test('the lines of a title run as its first letter does', () => {
    const boats = '\u05e1\u05d9\u05e8\u05d5\u05ea', right = [`2: ${boats} (Sails)`, '\u0642\u0627\u0631\u0628!'];
    for (const title of [...right, `Sails (${boats})`, '2048'])
        equal(draw(title, 'Games', 300, 400).direction, right.includes(title) ? 'rtl' : 'ltr', title);
});

test('a title always gets the same cover, and neighbours get different ones', () => {
    const cover = (title: string) => JSON.stringify(draw(title, 'Games', 300, 400));
    equal(cover('Openfoo 1'), cover('Openfoo 1'));
    const picture = (title: string) => draw(title, 'Games', 300, 400).picture.join();
    equal(new Set(Array.from({length: 40}, (_, at) => picture(`Openfoo ${at}`))).size, 40);
});
