// A dozen games at a time that the player may like, and what the player thinks of such suggestions.
import {signal} from '@preact/signals';
import {invoke} from '../core/api';
import {list, received, record, text} from '../core/received';
import type {Discovery, ProjectTag} from '../core/records';
import {changed, changeRecord, discovery, discoveryOwner, type Change} from '../core/state';
import {joined} from '../core/words';
import {projectOf, type Project} from './catalogue';

/// The community's tags; none while they are not known.
export const tags = signal<ProjectTag[]>([]);

export async function loadTags() {
    const answer = await invoke('hub_request', {action: 'community-game-tags', data: {view: 'discovery-index'}});
    const tag = record<ProjectTag>({name: text, projects: list(text)});
    tags.value = received<{tags: ProjectTag[]}>(answer, {tags: list(tag)}).tags;
}

/// Which projects carry a tag is known to the pages only, so the core is told both.
const exclusions = (excluded: string[]) => ({
    tagExcludedProjects: tags.value.filter(({name}) => excluded.includes(name))
        .flatMap(({projects}) => projects.filter(id => projectOf.value.has(id))),
});

type Step = 'next' | 'back' | 'ignore' | 'follow' | 'wishlist' | 'restore' | 'clear-history';

export const step = (action: Step, gameId?: string) =>
    invoke('discovery_action', {action, gameId, expectedOwner: discoveryOwner.value});

export function startQueue() {
    const {excludedTags} = discovery.value!;
    const refreshed = tags.value.length ? {refreshedTags: excludedTags, ...exclusions(excludedTags)} : {};
    return invoke('discovery_action', {action: 'start', expectedOwner: discoveryOwner.value, ...refreshed});
}

type Taste = Omit<Discovery, 'matches' | 'queue' | 'cursor' | 'visited'>;

export const prefer = (change: Change<Taste>) => changeRecord(() => {
    const now: Taste = discovery.value!;
    const {includeDevelopment, useLibraryInterests, managedOnly, platform, excludedGenres, systems, genres,
        excludedTags} = changed(now, change);
    return invoke('save_discovery_preferences', {
        expectedOwner: discoveryOwner.value, includeDevelopment, useLibraryInterests, managedOnly, platform,
        excludedGenres, systems, genres,
        ...(excludedTags !== now.excludedTags && {excludedTags, ...exclusions(excludedTags)}),
    });
});

export const systemOf = ({system, original}: Project) => system ?? original;

/// Why a game was picked.
export function reasonFor(project: Project): string {
    const match = discovery.value?.matches[project.id];
    const shared = joined(' and ', match?.genre && project.genre, match?.system && systemOf(project));
    return shared ? `${shared}, like others in your library` : 'Something you have not met yet';
}
