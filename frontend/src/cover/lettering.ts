// Sets a title like a wood-type poster: every line fills the measure, by the width of its letters and their size.

export interface Line {
    text: string;
    /// Height of the letters' em square.
    size: number;
    width: number;
    /// Distance of the baseline from the top of the block.
    baseline: number;
}

export interface Lettering {
    lines: Line[];
    cut: Cut;
    height: number;
}

/// The widths that the letters are cut in, by their names in a font's description, in per cent.
export const cuts = {
    'extra-condensed': 62.5, 'condensed': 75, 'semi-condensed': 87.5, 'normal': 100, 'semi-expanded': 112.5,
    'expanded': 125,
} as const;
export type Cut = keyof typeof cuts;

/// Advance widths of the extra-bold display face in hundredths of an em, at its narrowest, normal and widest cut.
const characters = ' !"#$%&\'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_`{|}~';
const measured = [62, 100, 125] as const;
const advances = [
    [
        12, 26, 36, 48, 38, 70, 53, 20, 37, 37, 37, 51, 21, 24, 21, 27, 43, 36, 42, 42, 41, 43, 43, 37, 42, 43, 22, 22,
        51, 51, 51, 41, 68, 50, 48, 51, 50, 45, 40, 53, 50, 24, 43, 50, 41, 68, 51, 54, 47, 54, 50, 45, 46, 50, 47, 70,
        49, 48, 46, 35, 27, 35, 51, 36, 18, 37, 20, 37, 51,
    ],
    [
        19, 31, 47, 63, 58, 98, 82, 26, 37, 37, 41, 65, 32, 33, 32, 30, 63, 63, 63, 63, 63, 63, 63, 62, 63, 63, 33, 33,
        65, 65, 65, 61, 100, 75, 75, 75, 76, 70, 64, 82, 79, 33, 63, 77, 62, 91, 79, 81, 70, 81, 75, 70, 68, 78, 73, 98,
        74, 73, 68, 37, 30, 37, 65, 53, 26, 39, 27, 39, 65,
    ],
    [
        30, 36, 52, 76, 71, 113, 100, 28, 37, 37, 43, 74, 35, 42, 35, 31, 79, 70, 78, 79, 78, 79, 79, 72, 80, 79, 34,
        35, 74, 74, 74, 72, 125, 93, 91, 94, 93, 86, 80, 101, 99, 37, 73, 95, 75, 115, 99, 101, 86, 101, 93, 87, 85, 97,
        90, 121, 94, 92, 86, 36, 31, 36, 74, 66, 32, 36, 29, 36, 74,
    ],
];

/// Capitals reach this part of the em above the baseline; lines stand this far apart beyond it.
const capitals = 0.69;
const gap = 0.075;

/// Width of a line of capitals at size 1.
export function widthOf(text: string, cut: Cut): number {
    const narrower = cuts[cut] < measured[1] ? 0 : 1;
    const part = (cuts[cut] - measured[narrower]) / (measured[narrower + 1] - measured[narrower]);
    let width = 0;
    for (const letter of text.normalize('NFD')) {
        if (/\p{M}/u.test(letter)) continue;
        const at = characters.indexOf(letter);
        width += at < 0 ? 80 : advances[narrower][at] * (1 - part) + advances[narrower + 1][at] * part;
    }
    return width / 100;
}

/// All ways to break words into at most `most` lines would be too many for long titles; the evenest one is enough.
function breakEvenly(words: string[], count: number): string[] {
    const whole = widthOf(words.join(' '), 'normal');
    const lines: string[] = [];
    let line = '', passed = 0;
    for (const [at, word] of words.entries()) {
        const longer = line ? `${line} ${word}` : word;
        const full = (whole * (lines.length + 1)) / count;
        const reached = passed + widthOf(longer, 'normal');
        const isBetterBefore = reached - full > full - (passed + widthOf(line, 'normal'));
        if (line && lines.length < count - 1 && (isBetterBefore || words.length - at < count - lines.length)) {
            passed += widthOf(line + ' ', 'normal');
            lines.push(line);
            line = word;
        } else {
            line = longer;
        }
    }
    return [...lines, line];
}

function set(lines: string[], cut: Cut, measure: number, largest: number): Lettering {
    let baseline = 0;
    const placed = lines.map((text, at) => {
        const em = widthOf(text, cut), size = Math.min(largest, measure / em);
        baseline += size * capitals + (at ? size * gap : 0);
        const line = {text, size, width: size * em, baseline};
        baseline += size * gap * 0.6;
        return line;
    });
    return {lines: placed, cut, height: placed.at(-1)!.baseline};
}

/// A word that would be tiny on one line, in even parts. Marks stay with their letters.
function hyphenate(word: string): string[] {
    const letters = word.match(/.\p{M}*/gsu)!, parts = Math.ceil(letters.length / 18);
    const cut = (at: number) => Math.round((at * letters.length) / parts);
    return Array.from({length: parts}, (_, at) =>
        letters.slice(cut(at), cut(at + 1)).join('') + (at < parts - 1 ? '-' : ''));
}

/// No cover has room for more letters, and not every title is ours.
const mostLetters = 300;

/// Fits the title into `measure` × `height`, as near to the full height as its words allow.
export function letter(title: string, measure: number, height: number): Lettering {
    const words = title.slice(0, mostLetters).toUpperCase().split(/\s+/)
        .filter(word => /[\p{L}\p{N}]/u.test(word)).flatMap(hyphenate);
    const largest = height / capitals;
    let best: Lettering | undefined;
    for (let count = 1; count <= Math.min(words.length, 6); ++count) {
        const lines = breakEvenly(words, count);
        for (const cut of Object.keys(cuts) as Cut[]) {
            const tried = set(lines, cut, measure, largest);
            if (tried.height <= height && tried.height > (best?.height ?? 0)) best = tried;
        }
    }
    return best ?? set(breakEvenly(words.length ? words : ['?'], 1), 'extra-condensed', measure, largest);
}
