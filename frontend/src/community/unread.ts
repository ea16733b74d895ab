// How much is new to the player in each area, for the marks that lead there.
import {effect} from '@preact/signals';
import {invoke} from '../core/api';
import {number, received, record} from '../core/received';
import {ownedByPlayer, player} from '../core/state';
import {watch} from '../core/watch';
import type {Area} from './areas';

const unread = ownedByPlayer<Record<string, unknown>>({});

export const unreadIn = (...areas: Area[]) =>
    areas.reduce((sum, {name}) => sum + (number(unread.value[name]) ?? 0), 0);

/// Whoever opens a page there learns why there is no answer.
export const lookAtUnread = () => invoke('hub_request', {action: 'snapshot', data: {}}).then(answer =>
    void (unread.value = received<{unread: Record<string, unknown>}>(answer, {unread: record({})}).unread), () => {});

/// One question for all, while somebody is signed in.
export const followUnread = () => void effect(() => (player.value ? watch(300, lookAtUnread) : undefined));
