// Where links, the tray and Friends & Chat lead in the community.
import type {LibraryTarget} from '../core/records';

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
        case 'people': return value ? `/person/${value}` : undefined;
        case 'guides': return `/community/guides/${value}`;
        case 'creator': case 'catalogue-creator': return `/creator/${value}`;
        case 'guide-edition': return `/guide/${value.id}`;
        case 'discussion': return `/discussion/${value.threadId}${part(value.postId)}`;
        case 'community-group': return `/group/${value.groupId}${part(value.itemId)}`;
        case 'playtest-round': return `/playtest/${value.campaignId}`;
        case 'playtest-invitation': return `/playtest/${value.gameId}`;
        case 'inbox': return inboxes[value];
        case 'section': return value === 'profile' ? '/person' : undefined;
        default: return undefined;
    }
}
