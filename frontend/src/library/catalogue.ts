// The catalogue of all projects, as the program carries it for the pages.
import {computed, signal} from '@preact/signals';
import {folded, joined} from '../core/words';

export interface Project {
    id: string;
    title: string;
    category: 'Games' | 'Emulators' | 'Tools' | 'Apps';
    status: 'available' | 'experimental' | 'source-only' | 'build-kit' | 'development';
    /// What sort of project it is: "Source port", "Engine recreation", …
    kind?: string;
    genre?: string;
    /// The system on which the game first appeared.
    original?: string;
    /// The same as suggestions tell it, where that differs.
    system?: string;
    /// What it is, in a sentence or two.
    text?: string;
    /// What the player must bring along.
    requirements?: string;
    developer?: string;
    license?: string;
    source?: string;
    homepage?: string;
    /// The developer has a setup guide.
    guide?: true;
    /// It can be played on a web page too.
    browser?: true;
    /// The launcher installs it, installs a program that makes it out of the player's data, or leaves it to the player.
    mode?: 'engine' | 'setup' | 'manual';
    /// What installing does, or why the launcher does not.
    notes?: string;
    /// Its data is made out of the player's own disc before the first start.
    disc?: true;
    /// Its files may be offered; else their review is pending.
    reviewed?: true;
    /// One of our own, there to try the launcher.
    sample?: true;
}

/// What the player must bring along to play it, as a sentence. Some only say that the game comes with all there is.
export function needsOf({requirements = ''}: Project): string | undefined {
    if (!requirements || requirements.startsWith('The game comes with')) return;
    return `You need ${requirements.replace(/^(An?|The|Your|Disk|Files|Images|System) /, word => word.toLowerCase())}.`;
}

/// What the player looks for in the catalogue, among mods, and in the library.
export const queries = {catalogue: signal(''), mods: signal(''), library: signal('')};

export const projects = signal<Project[]>([]);
export const projectOf = computed(() => new Map(projects.value.map(project => [project.id, project])));

export async function loadProjects() {
    const answer = await fetch('/data/projects.json');
    if (answer.ok) projects.value = await answer.json();
}

/// Words without accents, apostrophes and signs, one blank between them.
export const plain = (text: string) =>
    folded(text).replace(/['’]/g, '').replace(/[^\p{L}\p{N}]+/gu, ' ').trim();

/// Titles count with Roman numerals, and players with digits.
const numerals = ['ii', 'iii', 'iv', 'v', 'vi', 'vii', 'viii', 'ix', 'x', 'xi', 'xii', 'xiii', 'xiv', 'xv', 'xvi'];
const numbers = new Map(numerals.map((numeral, at) => [numeral, `${at + 2}`]));
const withNumbers = (words: string) => words.split(' ').map(word => numbers.get(word) ?? word).join(' ');
/// Both, for who is still typing "quake ii".
const inBothWays = (words: string) => joined(' ', ...new Set([words, withNumbers(words)]));

/// What players type for a system or a genre.
const usualNames: Record<string, string> = {
    'PlayStation': 'ps1 psx ps one playstation 1', 'PlayStation 2': 'ps2', 'PlayStation 3': 'ps3',
    'PlayStation 4': 'ps4', 'PlayStation Vita': 'psvita', 'PlayStation Portable': 'psp',
    'Nintendo 64': 'n64', 'Nintendo DS': 'nds', 'Super Nintendo': 'snes', 'GameCube': 'ngc',
    'Game Boy': 'gb', 'Game Boy Color': 'gbc', 'Game Boy Advance': 'gba', 'Mega Drive': 'genesis', 'MS-DOS': 'dos',
    'Platform game': 'platformer', 'Shooter': 'fps', 'Role-playing': 'rpg', 'Action role-playing': 'rpg',
    'Real-time strategy': 'rts', 'Turn-based strategy': '4x',
};

/// Longer names go first: who says "PlayStation 2" does not mean the first one.
const named = new RegExp(`\\b(${Object.keys(usualNames).sort((a, b) => b.length - a.length).join('|')})\\b`, 'g');
const withUsualNames = (text: string) => joined(' ', text, ...(text.match(named) ?? []).map(name => usualNames[name]));

/// A project, or a game that may have one.
interface Findable {
    title: string;
    project?: Project;
}

/// The words of each, made ready once so that a search over thousands takes a few milliseconds.
interface Words {
    title: string;
    all: string;
}

const prepared = new WeakMap<Findable, Words>();

function wordsOf(one: Findable): Words {
    let words = prepared.get(one);
    if (!words) {
        const {id, original, kind, genre, developer, category, text, requirements}: Partial<Project> =
            one.project ?? one;
        words = {
            title: withNumbers(plain(one.title)),
            all: inBothWays(plain(withUsualNames(
                joined(' ', one.title, id, original, kind, genre, developer, category, text, requirements)))),
        };
        prepared.set(one, words);
    }
    return words;
}

/// Finds a text at the start of a word. After its third letter it may run on into the next words: "gameboy", "doom3".
/// A numeral may be the start of a word as well.
const startOfWord = (part: string) => new RegExp(
    `(?:^| )(?:${part.slice(0, 3)}${part.slice(3).replace(/./g, ' ?$&')}|${numbers.get(part) ?? part})`);

/// How well a title answers the query: its start counts most, then the start of one of its words.
function rank(title: string, query: string, parts: RegExp[]): number {
    if (title.startsWith(query)) return title.length === query.length ? 0 : 1;
    if (title.includes(` ${query}`)) return 2;
    return parts.every(part => part.test(title)) ? 3 : 4;
}

/// Nobody types more, but somebody may paste a whole text.
const mostSearched = 200;

/// Those that hold every word of the query, best first and else in the order of the list.
export function search<Item extends Findable>(list: Item[], query: string): Item[] {
    const wanted = plain(query.slice(0, mostSearched));
    if (!wanted) return list;
    const parts = wanted.split(' ').map(startOfWord), counted = withNumbers(wanted);
    const ranked: Item[][] = [[], [], [], [], []];
    for (const one of list) {
        const {title, all} = wordsOf(one);
        if (parts.every(part => part.test(all))) ranked[rank(title, counted, parts)].push(one);
    }
    return ranked.flat();
}

/// The values that a list offers for a filter, the most frequent first.
export function valuesOf(list: Project[], read: (project: Project) => string | undefined): string[] {
    const counts = new Map<string, number>();
    for (const project of list) {
        const value = read(project);
        if (value) counts.set(value, (counts.get(value) ?? 0) + 1);
    }
    return [...counts].sort(([a, left], [b, right]) => right - left || a.localeCompare(b, 'en')).map(([value]) => value);
}
