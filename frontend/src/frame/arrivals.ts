// What reaches the library from outside its pages: links, shortcuts, the tray.
import {effect} from '@preact/signals';
import {invoke, listen} from '../core/api';
import type {LibraryTarget} from '../core/records';
import {go} from '../core/route';
import {account, refresh} from '../core/state';
import {tell} from '../parts/toast';
import {addGame} from '../views/add-game';
import {showPart} from '../views/library';
import {closeWindow} from './title-bar';

const sections: Record<string, () => void> = {
    'library': () => go('/'),
    'downloads': () => go('/downloads'),
    'settings': () => go('/settings'),
    'play-next': () => go('/'),
    'favorites': () => {
        showPart('favourites');
        go('/');
    },
    'add-game': addGame,
};

function open(target: LibraryTarget | null) {
    if (!target) return;
    if (target.screen === 'game') go(`/game/${target.value}`);
    else if (target.screen === 'library-collection') go(`/collection/${target.value.id}`);
    else if (target.screen === 'section' && target.value in sections) sections[target.value]();
    else tell('This part of Tolvu is not available yet.');
}

const openTarget = async () => open(await invoke('take_social_library_target'));
const complain = (refusal: Error) => tell(refusal.message);

async function playShortcut() {
    const answer = await invoke('play_pending_library_shortcut');
    if (answer?.error) tell(answer.error);
    void refresh();
}

export function receive() {
    listen('tolvu-library-navigation', () => openTarget().catch(complain));
    listen('tolvu-library-shortcut', () => playShortcut().catch(complain));
    listen('tolvu-tray-error', message => tell(message));
    listen('tolvu-request-quit', closeWindow);
    listen('close-requested', closeWindow);
    // What the launcher was started with waits until the player is known.
    const stop = effect(() => {
        const phase = account.value?.phase;
        if (phase !== 'signed-in' && phase !== 'offline') return;
        if (phase === 'signed-in') openTarget().catch(() => {});
        playShortcut().catch(() => {});
        queueMicrotask(() => stop());
    });
}
