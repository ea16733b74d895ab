// Looks after the saves that the account keeps, so that the player learns in time what is left to do with them.
import {computed, effect} from '@preact/signals';
import {go, page} from '../core/route';
import {account, entryOf} from '../core/state';
import {watch} from '../core/watch';
import {gameOf} from '../library/games';
import {areGoingUp, gameWithSaves, isPlaying, lookAtSaves, saves, unsettled} from '../library/saves';
import {tell} from '../parts/toast';

const isAtRest = computed(() => account.value?.phase === 'signed-in' && entryOf.value.has(gameWithSaves)
    && !isPlaying.value);

/// Looks at the start and when the game has ended; then now and then, as long as saves are synced, and soon again while
/// some are on their way.
export function followSaves() {
    let told = '';
    const look = async () => {
        if (saves.value?.deviceSync.automatic === false) return;
        await lookAtSaves().catch(() => null);
        const news = unsettled.value?.isConflict ? unsettled.value.text : '';
        if (news && news !== told && page.value !== `/game/${gameWithSaves}`)
            tell(`${gameOf(gameWithSaves).title}: ${news}.`,
                {word: 'Choose…', act: () => go(`/game/${gameWithSaves}/progress`)});
        told = news;
    };
    effect(() => (isAtRest.value ? watch(() => (areGoingUp.value ? 2 : 20), look) : undefined));
}
