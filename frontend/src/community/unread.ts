// How much is new to the player in each area, for the marks that lead there.
import {effect, signal} from '@preact/signals';
import {invoke} from '../core/api';
import {number, received, record} from '../core/received';
import {player} from '../core/state';
import {watch} from '../core/watch';
import {sheetsOfCommunity, type Area} from './areas';

const unread = signal<Record<string, unknown>>({});

export const unreadIn = ({name}: Area) => number(unread.value[name]) ?? 0;
export const unreadInCommunity = () => sheetsOfCommunity.reduce((sum, area) => sum + unreadIn(area), 0);

/// Whoever opens a page there learns why there is no answer.
export const lookAtUnread = () => invoke('hub_request', {action: 'snapshot', data: {}}).then(answer =>
    void (unread.value = received<{unread: Record<string, unknown>}>(answer, {unread: record({})}).unread), () => {});

/// One question for all, while somebody is signed in.
export const followUnread = () => void effect(() => {
    unread.value = {};
    return player.value ? watch(300, lookAtUnread) : undefined;
});
