import {useSignal} from '@preact/signals';
import {invoke} from '../core/api';
import type {Backlog, Collection, CollectionColour, CollectionRules} from '../core/records';
import {go, prepareTurn} from '../core/route';
import {choose, collections, refresh} from '../core/state';
import {projects, valuesOf, type Project} from '../library/catalogue';
import {Button} from '../parts/button';
import {Field, Select, Tick} from '../parts/controls';
import {ask, closeDialog, prepareClose} from '../parts/dialog';
import './collection-form.css';

const colours: CollectionColour[] = ['violet', 'amber', 'mint', 'blue', 'rose'];

export const backlogNames: [Backlog, string][] = [
    ['', 'Any state'], ['playing', 'Playing'], ['on-hold', 'On hold'], ['unplayed', 'To play'],
    ['completed', 'Completed'],
];

const noRules: CollectionRules =
    {installed: false, favorite: false, unplayed: false, platform: '', kind: '', backlog: '', tag: ''};

const flags = [['installed', 'Installed'], ['favorite', 'Favourite'], ['unplayed', 'Never played']] as const;

function Rules({rules, change}: {rules: CollectionRules; change: (rules: Partial<CollectionRules>) => void}) {
    const values = (name: 'platform' | 'kind', read: (project: Project) => string | undefined, label: string) => (
        <Select label={label} value={rules[name]} change={value => change({[name]: value})}
            options={[['', `Any ${label.toLowerCase()}`],
                ...valuesOf(projects.value, read).map(value => [value, value] as const)]} />
    );
    return (
        <div class="rules" role="group" aria-labelledby="rules">
            <span id="rules">Games of your library that are</span>
            <div class="ticks">
                {flags.map(([name, text]) => (
                    <Tick key={name} isOn={rules[name]} change={isOn => change({[name]: isOn})}>{text}</Tick>
                ))}
            </div>
            {values('platform', project => project.original, 'System')}
            {values('kind', project => project.kind, 'Kind')}
            <Select label="State" value={rules.backlog} options={backlogNames} change={backlog => change({backlog})} />
            <input type="text" placeholder="Any tag" aria-label="Tag" maxLength={24} value={rules.tag}
                onInput={event => change({tag: event.currentTarget.value})} />
        </div>
    );
}

/// What the core refuses with one sentence for all of it.
function check(name: string, rules: CollectionRules | null, old?: Collection) {
    const others = collections.value.filter(({id}) => id !== old?.id), plain = name.trim().toLowerCase();
    if (!plain) throw new Error('Give the collection a name.');
    if (others.some(other => other.name.toLowerCase() === plain))
        throw new Error('A collection already uses that name.');
    if (rules && !Object.values(rules).some(Boolean)) throw new Error('Choose at least one smart collection rule.');
    if (!old && others.length >= 40) throw new Error('The collection limit is 40.');
}

/// Changes a collection or makes a new one, which may begin with a game.
function CollectionForm({old, game}: {old?: Collection; game?: string}) {
    const name = useSignal(old?.name ?? '');
    const color = useSignal<CollectionColour>(old?.color ?? 'violet');
    const rules = useSignal<CollectionRules | null>(old?.rules ?? null);
    const save = async () => {
        const leave = prepareClose(), turn = prepareTurn();
        check(name.value, rules.value, old);
        const what = {name: name.value, color: color.value};
        const {id} = old || rules.value
            ? await invoke('save_collection', {...what, id: old?.id, rules: rules.value})
            : await invoke('create_collection', what);
        if (game) await choose(game, ({collections}) => ({collections: [...collections, id]}));
        else await refresh();
        leave();
        if (!game) turn(() => go(`/collection/${id}`));
    };
    return (
        <form onSubmit={event => event.preventDefault()}>
            <Field label="Name" text={name} maxLength={48} autofocus />
            <div class="swatches" role="radiogroup" aria-label="Colour">
                {colours.map(one => (
                    <input key={one} type="radio" name="colour" class={one} aria-label={one} title={one}
                        checked={color.value === one} onChange={() => (color.value = one)} />
                ))}
            </div>
            {!game && (
                <Tick isOn={!!rules.value} change={isOn => (rules.value = isOn ? noRules : null)}>
                    Fill by itself
                    <small>The games follow from rules instead of being picked by hand.</small>
                </Tick>
            )}
            {rules.value && (
                <Rules rules={rules.value} change={part => (rules.value = {...rules.value!, ...part})} />
            )}
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" type="submit" act={save}>{old ? 'Save' : 'Create'}</Button>
            </footer>
        </form>
    );
}

export const newCollection = () => ask('New collection', <CollectionForm />);
export const newCollectionWith = (game: string) => ask('New collection', <CollectionForm game={game} />);
export const editCollection = (old: Collection) => ask('Edit collection', <CollectionForm old={old} />);
