// What there is in the community. All of it is read, written and kept in one way, so each area is a row here: what it
// asks the service for, and in which words it speaks to the player.
import type {Item} from './items';

/// What can be done. "save" keeps a draft, which "change" then publishes; "choose" shows other games on a profile.
export type Verb = 'list' | 'write' | 'save' | 'change' | 'choose' | 'keep' | 'leave' | 'say' | 'takeBack' | 'add'
    | 'remove' | 'report';

/// What is filled in, in this order.
export type Field = 'title' | 'name' | 'about' | 'projectId' | 'when' | 'text';

/// What one is known by: its id, or whatever a link names it by.
export type Names = Record<string, string>;

export interface Area {
    /// As the service names it.
    name: string;
    command: 'forum_request' | 'guide_request' | 'community_group_request' | 'creator_request' | 'curator_request'
        | 'playtest_request' | 'release_calendar_request' | 'support_request' | 'hub_request';
    /// The address of the list; that of a game's own list has the game behind it.
    list: string;
    /// What the addresses of its items begin with: "guide" for "#/guide/ID".
    page: string;
    /// The actions. A button shows only where there is one.
    verbs: Partial<Record<Verb, string>>;
    /// Which field of the list's question names a game.
    gameField?: 'project' | 'game' | 'projectId';
    canSearch?: boolean;
    /// Which action tells of one, and what that takes.
    one?: (names: Names) => [action: string, data: Names];
    fields: Field[];
    /// Of what is added to it, by whoever keeps it or only by who made it.
    parts?: Field[];
    keepersAdd?: boolean;
    /// Where the player finds what comes of keeping it.
    keptIn?: [text: string, address: string];
    words: {
        title: string;
        /// What stands there, while nothing does.
        empty: string;
        write?: string;
        /// What sends it; "Publish" where everybody may read it.
        publish?: string;
        /// Before and after.
        keep?: [string, string];
        /// Who keeps it, where lists count them.
        keeper?: string;
        /// Above what people wrote below it, and in the field for more.
        posts?: string;
        say?: string;
        /// Above its parts, and on the button for another.
        parts?: string;
        add?: string;
        /// At a part in which one can take part.
        attend?: [string, string];
        remove?: string;
    };
}

const one = (action: string) => (names: Names): [string, Names] => [action, names];

export const discussions: Area = {
    name: 'forums', command: 'forum_request', list: '/community/discussions', page: 'discussion', one: one('thread'),
    verbs: {
        list: 'snapshot', write: 'create', change: 'edit-thread', keep: 'subscribe', say: 'reply',
        takeBack: 'delete-post', remove: 'delete-thread', report: 'report',
    },
    gameField: 'project', canSearch: true,
    fields: ['title', 'projectId', 'text'],
    words: {
        title: 'Discussions', empty: 'Here players ask, answer and tell how it went.', write: 'Start a discussion',
        keep: ['Follow', 'Following'], posts: 'Answers', say: 'Write an answer', remove: 'Remove the discussion',
    },
};

export const guides: Area = {
    name: 'guides', command: 'guide_request', list: '/community/guides', page: 'guide', one: one('detail'),
    verbs: {
        list: 'snapshot', write: 'save', save: 'save', change: 'publish',
        keep: 'bookmark-set', remove: 'unpublish', report: 'report',
    },
    gameField: 'project', canSearch: true,
    fields: ['title', 'projectId', 'about', 'text'],
    words: {
        title: 'Guides', empty: 'Here stands what players found out and wrote down for others.',
        write: 'Write a guide', keep: ['Bookmark', 'Bookmarked'], keeper: 'bookmark',
        remove: 'Remove the guide',
    },
};

export const groups: Area = {
    name: 'community-groups', command: 'community_group_request', list: '/community/groups', page: 'group',
    one: one('detail'),
    verbs: {
        list: 'snapshot', write: 'write:write', change: 'write:change', keep: 'write:keep',
        say: 'write:say', takeBack: 'write:take-back', add: 'write:add', remove: 'write:remove', report: 'write:report',
    },
    gameField: 'game', canSearch: true,
    fields: ['title', 'projectId', 'about', 'text'], parts: ['title', 'when', 'projectId', 'text'],
    keepersAdd: true,
    words: {
        title: 'Groups', empty: 'Here players find others to play with.', write: 'Start a group',
        keep: ['Join', 'Joined'], keeper: 'member', posts: 'What members write', say: 'Write to the group',
        parts: 'Events', add: 'Plan an event', attend: ['Come along', 'Coming'], remove: 'Close the group',
    },
};

export const creators: Area = {
    name: 'creators', command: 'creator_request', list: '/community/creators', page: 'creator',
    one: names => [/^\d+$/.test(names.id) ? 'catalogue-profile' : 'space', names],       // the catalogue counts its own
    verbs: {
        list: 'snapshot', write: 'space-create', change: 'space-save', keep: 'follow', leave: 'unfollow',
        say: 'update-comment-save', takeBack: 'update-comment-remove', add: 'update-publish', remove: 'space-archive',
        report: 'report',
    },
    canSearch: true,
    fields: ['title', 'projectId', 'about', 'text'], parts: ['title', 'text'],
    words: {
        title: 'Creators', empty: 'Here those who make games and mods tell what they work on.',
        write: 'Open a page of your own', keep: ['Follow', 'Following'], keeper: 'follower', posts: 'Comments',
        say: 'Write a comment', parts: 'News', add: 'Write news', remove: 'Close the page',
    },
};

export const curators: Area = {
    name: 'curators', command: 'curator_request', list: '/discover/curators', page: 'curator', one: one('space'),
    verbs: {
        list: 'snapshot', write: 'page-save', change: 'page-save', keep: 'follow', leave: 'unfollow',
        add: 'recommendation-submit', remove: 'page-archive', report: 'report',
    },
    canSearch: true,
    fields: ['title', 'about', 'text'], parts: ['projectId', 'text'],
    words: {
        title: 'Curators', empty: 'Here players recommend games to others.', write: 'Recommend games yourself',
        keep: ['Follow', 'Following'], keeper: 'follower', parts: 'Recommended games', add: 'Recommend a game',
        remove: 'Close the page',
    },
};

export const playtests: Area = {
    name: 'playtests', command: 'playtest_request', list: '/community/playtests', page: 'playtest',
    one: ({id, ...names}) => ['game', id ? {campaignId: id} : names],
    verbs: {
        list: 'directory', keep: 'write:keep', say: 'write:say', takeBack: 'write:take-back',
        report: 'write:report',
    },
    fields: [], keptIn: ['Previews', '/marketplace'],
    words: {
        title: 'Playtests', empty: 'Here creators look for players who try a game before everybody else.',
        keep: ['Take part', 'Taking part'], keeper: 'tester', posts: 'What testers write', say: 'Tell how it went',
    },
};

export const calendar: Area = {
    name: 'release-calendar', command: 'release_calendar_request', list: '/community/calendar', page: 'calendar',
    verbs: {list: 'read'},
    gameField: 'projectId',
    fields: [],
    words: {title: 'Calendar', empty: 'Here stand releases to come, the events of your groups and your playtests.'},
};

export const help: Area = {
    name: 'support', command: 'support_request', list: '/help', page: 'question', one: one('thread'),
    verbs: {list: 'snapshot', write: 'create', say: 'reply', remove: 'status'},
    fields: ['title', 'text'],
    words: {
        title: 'Help', empty: 'Ask whatever you cannot find out. Only you and those who help read it.',
        write: 'Ask for help', publish: 'Send', posts: 'Answers', say: 'Write more', remove: 'Remove the question',
    },
};

/// Without a handle it is the player's own page.
export const people: Area = {
    name: 'hub', command: 'hub_request', list: '', page: 'person',
    one: ({id}) => ['profile', {handle: id}],
    verbs: {
        change: 'profile', choose: 'showcase', say: 'guestbook:say', takeBack: 'guestbook:take-back', report: 'report',
    },
    fields: ['name', 'about'],
    words: {title: 'People', empty: '', posts: 'Guestbook', say: 'Write into the guestbook', parts: 'Has written'},
};

export const sheetsOfCommunity = [discussions, guides, groups, creators, playtests, calendar];
export const areas = [...sheetsOfCommunity, curators, help, people];

/// Where players write about single games.
export const aboutGames = sheetsOfCommunity.filter(({gameField, verbs}) => gameField && verbs.write);

export const areaNamed = (name: string | null) => areas.find(area => area.name === name);

/// The address of one: "/guide/ID", or "/guide/id=ID&edition=7" with all that it is known by.
export const addressBy = ({page}: Area, names: Names) =>
    `/${page}/${Object.keys(names).join() === 'id' ? names.id : new URLSearchParams(names)}`;

/// What the service is asked where that stands in the address.
export const questionAt = ({one}: Area, place: string) =>
    one!(place.includes('=') ? Object.fromEntries(new URLSearchParams(place)) : {id: place});

/// What a row of a list leads to. Pages that gather items of several areas tell where each is from; else it is a game.
export function addressOf({id, area: from, projectId, draft}: Item, area: Area): string {
    const {one, page} = areaNamed(from) ?? area;
    return one ? `/${page}/${id}${draft ? '/change' : ''}` : `/game/${projectId}`;
}
