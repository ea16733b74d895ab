// What reaches the library from outside its pages: links, shortcuts, the tray.
import {computed, effect} from '@preact/signals';
import {pageInCommunity} from '../community/arrivals';
import {invoke, listen} from '../core/api';
import type {LibraryTarget, SharedCollection} from '../core/records';
import {follow, go} from '../core/route';
import {account, refresh} from '../core/state';
import {sync} from '../library/layout-sync';
import {gameWithPacks} from '../library/workshop';
import {prepareQuestion} from '../parts/dialog';
import {tell} from '../parts/toast';
import {closeWindow, quit} from '../session/quit';
import {addGame} from '../views/add-game';
import {showPart} from '../views/library';

const sections: Record<string, () => void> = {
    'library': () => go('/'),
    'mods': () => go('/catalogue/mods'),
    'downloads': () => go('/downloads'),
    'settings': () => go('/settings'),
    'play-next': () => go('/'),
    'favorites': () => {
        showPart('favourites');
        go('/');
    },
    'add-game': () => prepareQuestion()('Do you want to add a game?', addGame),
    'web-browser': () => go('/web-games'),
    'web-neural-arena': () => go('/web-games'),
};

/// Where what is new elsewhere is seen.
const inboxes: Record<string, string> = {
    'wishlist': '/wishlist', 'workshop': '/catalogue/mods', 'workshop-replies': '/catalogue/mods',
    'testlab-builds': '/marketplace',
};

/// Shows a collection of the account's, once this computer has it as the account does.
async function openShared(target: SharedCollection) {
    const isHere = () => invoke('verify_library_collection_handoff', {target});
    if (await isHere() || await sync('auto') && await isHere()) go(`/collection/${target.id}`);
    else tell('This collection is not the same here as on your account.',
        {word: 'Show sync', act: () => go('/settings')});
}

/// Who is asked for without a name is everybody, and everybody is in the chat window.
const isAboutFriends = ({screen, value}: LibraryTarget) => screen === 'people' && value === ''
    || screen === 'inbox' && (value === 'friends' || value === 'play-invitations')
    || screen === 'section' && value === 'group-chats';

async function open(target: LibraryTarget | null) {
    if (!target) return;
    const inCommunity = pageInCommunity(target);
    if (inCommunity) follow(inCommunity);
    else if (target.screen === 'game') go(`/game/${target.value}`);
    else if (target.screen === 'game-rtx') go(`/game/${target.value}/launch/picture`);
    else if (target.screen === 'library-collection') await openShared(target.value);
    else if (target.screen === 'workshop-pack') go(`/game/${gameWithPacks}/mods/${target.value.listingId}`);
    else if (target.screen === 'private-preview') go(`/preview/${target.value}`);
    else if (target.screen === 'section' && target.value in sections) sections[target.value]();
    else if (target.screen === 'inbox' && target.value in inboxes) go(inboxes[target.value]);
    else if (isAboutFriends(target)) await invoke('open_friends_chat', {});
    else tell('This part of Tolvu is not available yet.');
}

/// What is asked for offline waits in the core, which would ask for a sign-in.
async function openTarget() {
    if (account.peek()?.phase === 'offline') throw new Error('This opens as soon as you are online.');
    await open(await invoke('take_social_library_target'));
}

/// How the core refuses to play what runs. Of a shortcut it answers the sentence alone, without its code or the game.
const runs = 'Close the tracked game before changing its files.';

/// Plays the games of all shortcuts that wait: one event may stand for several.
async function playShortcuts() {
    for (let played; (played = await invoke('play_pending_library_shortcut'));) {
        if (played.error) tell(played.error === runs ? 'This game is running already.' : played.error);
        void refresh();
    }
}

let takeBack = () => {};
const complain = (refusal: Error) => void (takeBack = tell(refusal.message));

export function receive() {
    listen('tolvu-library-navigation', () => openTarget().catch(complain));
    listen('tolvu-library-shortcut', () => playShortcuts().catch(complain));
    listen('tolvu-tray-error', message => tell(message));
    listen('tolvu-request-quit', quit);
    listen('close-requested', closeWindow);
    // What came before the player was known waits in the core. Offline there are no pages to open.
    const phase = computed(() => account.value?.phase);
    effect(() => {
        if (phase.value !== 'signed-in' && phase.value !== 'offline') return;
        takeBack();                                           // it told what was missing
        if (phase.value === 'signed-in') openTarget().catch(complain);
        playShortcuts().catch(complain);
    });
}
