// Where links, the tray and Friends & Chat lead in the community.
import type {LibraryTarget} from '../core/records';
import {addressBy, creators, discussions, groups, guides, people, playtests} from './areas';

const inboxes: Record<string, string> = {
    'creators': '/community/creators', 'discussions': '/community/discussions', 'calendar': '/community/calendar',
    'groups': '/community/groups', 'guide-reviews': '/community/guides', 'playtests': '/community/playtests',
    'testlab-replies': '/community/playtests', 'testlab-decisions': '/community/playtests',
};

/// Behind an item's address stands which part of it is meant.
const part = (id?: string | null) => (id ? `/${id}` : '');

/// Answers the address, and nothing for a target that is elsewhere.
export function pageInCommunity({screen, value}: LibraryTarget): string | undefined {
    switch (screen) {
        case 'people': return value ? addressBy(people, {id: value}) : undefined;
        case 'guides': return `${guides.list}/${value}`;
        case 'creator': return addressBy(creators, {handle: value});
        case 'catalogue-creator': return addressBy(creators, {id: value});
        case 'guide-edition':
            return addressBy(guides, {id: value.id, ...value.edition && {edition: `${value.edition}`}});
        case 'discussion': return addressBy(discussions, {id: value.threadId}) + part(value.postId);
        case 'community-group':
            return addressBy(groups, {id: value.groupId}) + part(value.itemId || value.section.replace('overview', ''));
        case 'playtest-round': case 'playtest-invitation': return addressBy(playtests, value);
        case 'inbox': return inboxes[value];
        case 'section': return value === 'profile' ? '/person' : undefined;
        default: return undefined;
    }
}
