import type {ComponentChildren} from 'preact';
import {jobOf, runningOf} from '../core/state';
import {isInUse} from '../library/game-work';
import './at-rest.css';

interface Props {
    gameId: string;
    children: ComponentChildren;
}

/// Why so much is grey. Work that goes on shows by itself.
export function GreyUntil({gameId}: Pick<Props, 'gameId'>) {
    const isPaused = jobOf.value.get(gameId)?.status === 'paused';
    const until = runningOf.value.has(gameId) ? 'you have closed the game'
        : isPaused && 'its download is finished or cancelled';
    return until && <p class="soft">What is grey waits until {until}.</p>;
}

/// What can be changed only while nobody plays the game or works on its files.
export const AtRest = ({gameId, children}: Props) =>
    <fieldset class="at-rest" disabled={isInUse(gameId)}>{children}</fieldset>;
