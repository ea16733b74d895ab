import {computed, signal} from '@preact/signals';
import {go, place2} from '../core/route';
import {releases} from '../core/state';
import {count} from '../core/words';
import {projects, queries, search, valuesOf, type Project} from '../library/catalogue';
import {gameOf, library} from '../library/games';
import {canInstall} from '../library/jobs';
import {Button} from '../parts/button';
import {Choice, Empty, Select, Tick} from '../parts/controls';
import {Sheets, type Sheet} from '../parts/sheets';
import {GameList, ViewChoice} from './game-list';
import {ModCatalogue} from './mod-catalogue';

const category = signal('');
const system = signal('');
const kind = signal('');
const genre = signal('');
const isReady = signal(false);

const isFiltered = computed(() => isReady.value || [category, system, kind, genre].some(filter => filter.value !== ''));

function clear() {
    for (const filter of [category, system, kind, genre]) filter.value = '';
    isReady.value = false;
}

/// A search that begins on another page goes through the whole catalogue, whatever was chosen there before.
export function searchCatalogue(query: string) {
    clear();
    queries.catalogue.value = query;
    go('/catalogue');
}

const found = computed(() => {
    const fits = projects.value.filter(project =>
        (!category.value || project.category === category.value)
        && (!system.value || project.original === system.value) && (!kind.value || project.kind === kind.value)
        && (!genre.value || project.genre === genre.value)
        && (!isReady.value || canInstall(project, releases.value[project.id])));
    return search(fits, queries.catalogue.value);
});

/// What the same search finds among the player's own games.
const own = computed(() => search(library.value, queries.catalogue.value).filter(({choices}) => !choices.hidden));

const inCategory = computed(() => projects.value.filter(one => !category.value || one.category === category.value));

const categories = computed(() => [
    ['', 'All'] as const, ...valuesOf(projects.value, project => project.category).map(one => [one, one] as const),
]);

const valuesIn = (read: (project: Project) => string | undefined) => computed(() => valuesOf(inCategory.value, read));
const systems = valuesIn(project => project.original);
const kinds = valuesIn(project => project.kind);
const genres = valuesIn(project => project.genre);

function Filter({of, label, values}: {of: typeof system; label: string; values: typeof systems}) {
    const offered = new Set(['', ...values.value, of.value]);
    return offered.size > 2 && (
        <Select label={label} value={of.value} change={value => (of.value = value)}
            options={[...offered].map(value => [value, value || `Any ${label.toLowerCase()}`] as const)} />
    );
}

function Projects() {
    const query = queries.catalogue;
    return (
        <>
            <div class="filters">
                <Choice label="Category" value={category.value} options={categories.value}
                    change={value => (category.value = value)} />
                <Filter of={system} label="System" values={systems} />
                <Filter of={kind} label="Kind" values={kinds} />
                <Filter of={genre} label="Genre" values={genres} />
                <Tick isOn={isReady.value} change={isOn => (isReady.value = isOn)}>Ready to install</Tick>
                {isFiltered.value && <Button kind="quiet" icon="close" onClick={clear}>Clear</Button>}
            </div>
            {found.value.length ? (
                <GameList items={found.value} read={project => gameOf(project.id)} label="Projects" />
            ) : projects.value.length > 0 && (
                <Empty title={query.value ? `No “${query.value.trim()}” here` : 'Nothing fits these filters'}>
                    <div class="buttons">
                        {query.value && own.value.length > 0 && (
                            <a class="button primary" href="#/" onClick={() => (queries.library.value = query.value)}>
                                Show {count(own.value.length, 'game')} in your library
                            </a>
                        )}
                        {query.value && <Button onClick={() => (query.value = '')}>Clear the search</Button>}
                        {isFiltered.value && <Button onClick={clear}>Clear the filters</Button>}
                    </div>
                </Empty>
            )}
        </>
    );
}

const sheets: Sheet[] = [{name: '', text: 'Games', View: Projects}, {name: 'mods', text: 'Mods', View: ModCatalogue}];

export function Catalogue() {
    return (
        <div class="page">
            <header class="page-head">
                <h1>Catalogue</h1>
                {place2.value !== 'mods' && (
                    <>
                        <small>{count(found.value.length, 'project')}</small>
                        <ViewChoice />
                    </>
                )}
            </header>
            <Sheets under="/catalogue" label="Catalogue" sheets={sheets} props={{}} />
        </div>
    );
}
