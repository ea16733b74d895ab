// Draws a cover for a game without artwork from its title: the same one at every start, on every machine.
import {directionOf} from '../core/words';
import {letter, type Cut, type Line} from './lettering';
import {motifs, type Inks, type Random} from './motifs';

export interface Drawing {
    ground: string;
    ink: string;
    /// Colours of the picture's three inks.
    colours: readonly string[];
    picture: Inks;
    /// Where the picture stands, and its size.
    frame: {x: number; y: number; width: number; height: number};
    lines: Line[];
    cut: Cut;
    /// Where the title begins, and so each of its lines.
    direction: 'ltr' | 'rtl';
    /// Where the lettering stands.
    left: number;
    top: number;
}

/// Ground, lettering and three inks, as a printer would mix them: quiet enough that many can stand side by side.
const palettes = [
    ['#17233a', '#f4e9d8', '#e2725b', '#31507a', '#f0b66b'],
    ['#123331', '#f2ead2', '#e9b44c', '#1f5c54', '#dd6e42'],
    ['#3a1a1c', '#f7e6cf', '#c8463b', '#6b2a2a', '#eba55d'],
    ['#25203d', '#f0e8f2', '#b9a3e3', '#473a72', '#f08a7a'],
    ['#1d2a1f', '#eff0da', '#8fb573', '#36513a', '#e6c46b'],
    ['#d9cbb0', '#2a2119', '#b5472f', '#a39272', '#2f5d62'],
    ['#20252b', '#eceff1', '#6fb1c9', '#3a4954', '#e8735a'],
    ['#40251a', '#fbead0', '#e08e45', '#70412a', '#7fb0a6'],
    ['#c9573d', '#fff1de', '#2b1c1f', '#a83f2c', '#f6c177'],
    ['#12303f', '#e6f1ee', '#3f9aa3', '#1d4c61', '#f2c76e'],
    ['#e3b04b', '#2a1c0c', '#a8471f', '#c18f33', '#3b2a18'],
    ['#2e1a33', '#f9e4e6', '#d85c7f', '#54305e', '#f2b872'],
    ['#b9c4b5', '#1b2621', '#3d6b57', '#96a692', '#c4562f'],
    ['#15171c', '#f2efe8', '#d9d3c4', '#3b3e47', '#c7503a'],
    ['#2a4a8a', '#f5efdf', '#f0c24b', '#1d356a', '#e86f50'],
    ['#5b2333', '#f7ece1', '#d4a373', '#7c3448', '#8fb8a8'],
] as const;

/// Spreads titles that differ in one letter far apart.
function seed(text: string): Random {
    let state = 0x811c9dc5;
    for (const letter of text) state = Math.imul(state ^ letter.codePointAt(0)!, 0x01000193);
    return () => {
        state = (state + 0x6d2b79f5) | 0;
        let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
        mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
        return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
    };
}

const pick = <T>(random: Random, from: readonly T[]) => from[Math.floor(random() * from.length)];

export function draw(title: string, category: string, width: number, height: number): Drawing {
    const random = seed(title);
    const [ground, ink, ...colours] = pick(random, palettes);
    const motif = pick(random, motifs[category] ?? motifs.Games);
    const margin = 20;
    const {lines, cut, height: tall} = letter(title, width - 2 * margin, height * (0.3 + random() * 0.25));
    const isAbove = random() < 0.6;
    const rest = height - tall - 3 * margin;
    const isInset = random() < 0.35;
    const frame = isInset
        ? {x: margin, width: width - 2 * margin, y: isAbove ? tall + 2 * margin : margin, height: rest}
        : {x: 0, width, y: isAbove ? tall + 2 * margin : 0, height: rest + margin};
    return {
        ground, ink, colours, frame, lines, cut,
        direction: directionOf(title),
        picture: motif(random, frame.width, frame.height),
        left: margin,
        top: isAbove ? margin : height - margin - tall,
    };
}

export interface Emblem {
    ground: string;
    ink: string;
    colours: readonly string[];
    /// Fills a box of 100.
    picture: Inks;
}

/// A picture for something in a game, in the colours of the game's cover.
export function drawEmblem(game: string, name: string): Emblem {
    const [ground, ink, ...colours] = pick(seed(game), palettes), random = seed(`${game} ${name}`);
    return {ground, ink, colours, picture: pick(random, motifs.Games)(random, 100, 100)};
}
