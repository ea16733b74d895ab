import {computed, signal} from '@preact/signals';
import {entryOf, releases} from '../core/state';
import {count} from '../core/words';
import {projects, query, search, valuesOf, type Project} from '../library/catalogue';
import {gameOf} from '../library/games';
import {installable} from '../library/jobs';
import {Button} from '../parts/button';
import {Choice, Empty, Select} from '../parts/controls';
import {GameList, ViewChoice} from './game-list';

const category = signal('');
const system = signal('');
const kind = signal('');
const genre = signal('');
const ready = signal<'' | 'ready' | 'installed'>('');
const order = signal<'title' | 'newest'>('title');

const filters = [system, kind, genre, ready, category];
const isFiltered = computed(() => filters.some(filter => filter.value !== ''));
const clear = () => filters.forEach(filter => (filter.value = ''));

const published = ({id}: Project) => Date.parse(releases.value[id]?.publishedAt ?? '') || 0;

const found = computed(() => {
    const fits = projects.value.filter(project =>
        (!category.value || project.category === category.value)
        && (!system.value || project.original === system.value) && (!kind.value || project.kind === kind.value)
        && (!genre.value || project.genre === genre.value)
        && (ready.value !== 'installed' || entryOf.value.has(project.id))
        && (ready.value !== 'ready' || installable(releases.value[project.id]).length > 0));
    const sorted = order.value === 'newest' ? fits.sort((a, b) => published(b) - published(a)) : fits;
    return search(sorted, query.value);
});

const inCategory = computed(() => projects.value.filter(one => !category.value || one.category === category.value));

const categories = computed(() => [
    ['', 'All'] as const, ...valuesOf(projects.value, project => project.category).map(one => [one, one] as const),
]);

const valuesIn = (read: (project: Project) => string | undefined) => computed(() => valuesOf(inCategory.value, read));
const systems = valuesIn(project => project.original);
const kinds = valuesIn(project => project.kind);
const genres = valuesIn(project => project.genre);

function Filter({of, all, values}: {of: typeof system; all: string; values: typeof systems}) {
    return values.value.length > 1 && (
        <Select label={all} value={of.value} change={value => (of.value = value)}
            options={[['', all], ...values.value.map(value => [value, value] as const)]} />
    );
}

export function Catalogue() {
    return (
        <div class="page">
            <header class="page-head">
                <h1>Catalogue</h1>
                <small>{count(found.value.length, 'project')}</small>
                <ViewChoice />
            </header>
            <div class="filters">
                <Choice label="Category" value={category.value} options={categories.value}
                    change={value => (category.value = value)} />
                <Filter of={system} all="Any system" values={systems} />
                <Filter of={kind} all="Any kind" values={kinds} />
                <Filter of={genre} all="Any genre" values={genres} />
                <Select label="Availability" value={ready.value} change={value => (ready.value = value)}
                    options={[['', 'Everything'], ['ready', 'Ready to install'], ['installed', 'Installed']]} />
                <Select label="Order" value={order.value} change={value => (order.value = value)}
                    options={[['title', 'By title'], ['newest', 'Newest release']]} />
                {isFiltered.value && <Button kind="quiet" icon="close" onClick={clear}>Clear</Button>}
            </div>
            {found.value.length ? (
                <GameList items={found.value} read={project => gameOf(project.id)}
                    label="Projects" />
            ) : projects.value.length > 0 && (
                <Empty title="Nothing found">
                    <p>No project answers to this search{isFiltered.value && ' and these filters'}.</p>
                    {isFiltered.value && <Button onClick={clear}>Clear the filters</Button>}
                </Empty>
            )}
        </div>
    );
}
