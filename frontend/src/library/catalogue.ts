// The catalogue of all projects, as the program carries it for the pages.
import {computed, signal} from '@preact/signals';
import {joined} from '../core/words';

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
    /// Its files may be offered; else their review is pending.
    reviewed?: true;
    /// One of our own, there to try the launcher.
    sample?: true;
}

/// What the player looks for in the catalogue, and in the library.
export const queries = {catalogue: signal(''), library: signal('')};

export const projects = signal<Project[]>([]);
export const projectOf = computed(() => new Map(projects.value.map(project => [project.id, project])));

export async function loadProjects() {
    const answer = await fetch('/data/projects.json');
    if (answer.ok) projects.value = await answer.json();
}

const plain = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();

/// A project, or a game that may have one.
interface Findable {
    title: string;
    project?: Project;
}

/// The words of each, made ready once so that a search over thousands takes a millisecond or two.
interface Words {
    title: string;
    all: string;
}

const prepared = new WeakMap<Findable, Words>();

function wordsOf(one: Findable): Words {
    let words = prepared.get(one);
    if (!words) {
        const {id, original, kind, genre, developer, category, text}: Partial<Project> = one.project ?? one;
        const title = plain(one.title);
        words = {title, all: plain(joined(' ', one.title, id, original, kind, genre, developer, category, text))};
        prepared.set(one, words);
    }
    return words;
}

/// How well a title answers the query: its start counts most, then the start of one of its words.
function rank(title: string, query: string): number {
    if (title.startsWith(query)) return title.length === query.length ? 0 : 1;
    if (title.includes(` ${query}`)) return 2;
    return title.includes(query) ? 3 : 4;
}

/// Those that hold every word of the query, best first and else in the order of the list.
export function search<Item extends Findable>(list: Item[], query: string): Item[] {
    const wanted = plain(query).trim().replace(/\s+/g, ' ');
    if (!wanted) return list;
    const parts = wanted.split(' ');
    const ranked: Item[][] = [[], [], [], [], []];
    for (const one of list) {
        const {title, all} = wordsOf(one);
        if (parts.every(part => all.includes(part))) ranked[rank(title, wanted)].push(one);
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
    return [...counts].sort(([a, left], [b, right]) => right - left || a.localeCompare(b)).map(([value]) => value);
}
