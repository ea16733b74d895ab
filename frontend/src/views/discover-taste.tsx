import type {ComponentChildren} from 'preact';
import type {Discovery} from '../core/records';
import {discovery} from '../core/state';
import {count} from '../core/words';
import {projects, valuesOf, type Project} from '../library/catalogue';
import {loadTags, prefer, step, systemOf, tags} from '../library/discovery';
import {Button} from '../parts/button';
import {Setting, Switch} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {attempt} from '../parts/refusal';
import './discover-taste.css';

export const resetHistory = () => confirm('Reset viewed history',
    `${count(discovery.value!.visited.length, 'game')} that you have seen may be suggested again. A new round begins.`,
    'Reset', () => step('clear-history'));

type Mark = 'wanted' | 'unwanted' | '';

interface ChipsProps {
    title: string;
    hint: string;
    values: string[];
    markOf: (value: string) => Mark;
    press: (value: string) => Promise<unknown>;
    children?: ComponentChildren;
}

function Chips({title, hint, values, markOf, press, children}: ChipsProps) {
    return (
        <section>
            <h3>{title} <small>{hint}</small></h3>
            <div class="chips">
                {values.map(value => (
                    <button key={value} type="button" class={markOf(value)} aria-pressed={markOf(value) !== ''}
                        aria-label={markOf(value) === 'unwanted' ? `No ${value}` : value}
                        onClick={({currentTarget: chip}) => attempt(chip, () => press(value))}>
                        {value}
                    </button>
                ))}
            </div>
            {children}
        </section>
    );
}

const turned = (list: string[], value: string) =>
    (list.includes(value) ? list.filter(one => one !== value) : [...list, value]);

const ofGames = (read: (project: Project) => string | undefined) =>
    valuesOf(projects.value.filter(({category}) => category === 'Games'), read);

/// Wanted, then unwanted, then neither.
function Genres() {
    const {genres, excludedGenres} = discovery.value!;
    const press = (genre: string) => prefer(({genres, excludedGenres}) => (genres.includes(genre)
        ? {genres: turned(genres, genre), excludedGenres: turned(excludedGenres, genre)}
        : excludedGenres.includes(genre) ? {excludedGenres: turned(excludedGenres, genre)}
            : {genres: turned(genres, genre)}));
    return (
        <Chips title="Genres" hint="Once for only these, twice for none of it" values={ofGames(one => one.genre)}
            markOf={genre => (genres.includes(genre) ? 'wanted' : excludedGenres.includes(genre) ? 'unwanted' : '')}
            press={press} />
    );
}

/// There was a time when only one could be chosen.
const chosenSystems = ({systems, platform}: Pick<Discovery, 'systems' | 'platform'>) =>
    (systems.length || !platform ? systems : [platform]);

function Systems() {
    const chosen = chosenSystems(discovery.value!);
    return (
        <Chips title="Systems" hint="Only games that first appeared there" values={ofGames(systemOf)}
            markOf={system => (chosen.includes(system) ? 'wanted' : '')}
            press={system => prefer(now => ({systems: turned(chosenSystems(now), system), platform: ''}))} />
    );
}

function Tags() {
    const {excludedTags} = discovery.value!, known = tags.value.map(({name}) => name);
    return (
        <Chips title="Tags" hint="Leave out what the community calls so" values={known}
            markOf={tag => (excludedTags.includes(tag) ? 'unwanted' : '')}
            press={tag => prefer(now => ({excludedTags: turned(now.excludedTags, tag)}))}>
            {!known.length && <Button act={loadTags}>Load the tags</Button>}
        </Chips>
    );
}

/// What the suggestions go by.
export function Taste() {
    const {managedOnly, includeDevelopment, useLibraryInterests, visited} = discovery.value!;
    return (
        <aside class="taste" aria-label="What you like">
            <small>This counts from the next round on.</small>
            <div class="settings">
                <Setting label="Close to my library">
                    <Switch isOn={useLibraryInterests} change={isOn => prefer({useLibraryInterests: isOn})} />
                </Setting>
                <Setting label="Only what installs from here">
                    <Switch isOn={managedOnly} change={isOn => prefer({managedOnly: isOn})} />
                </Setting>
                <Setting label="Also what is still being made">
                    <Switch isOn={includeDevelopment} change={isOn => prefer({includeDevelopment: isOn})} />
                </Setting>
            </div>
            <Genres />
            <Systems />
            <Tags />
            {visited.length > 0 && <Button onClick={resetHistory}>Reset viewed history…</Button>}
        </aside>
    );
}
