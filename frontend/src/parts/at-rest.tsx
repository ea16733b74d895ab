import type {ComponentChildren} from 'preact';
import {runningOf} from '../core/state';
import {isInUse} from '../library/game-work';
import './at-rest.css';

interface Props {
    gameId: string;
    children: ComponentChildren;
}

/// Why so much is grey.
export const HeldByPlay = ({gameId}: Pick<Props, 'gameId'>) => runningOf.value.has(gameId) && (
    <p class="soft">What is grey waits until you have closed the game.</p>
);

/// What can be changed only while nobody plays the game or works on its files.
export const AtRest = ({gameId, children}: Props) => (
    <>
        <HeldByPlay gameId={gameId} />
        <fieldset class="at-rest" disabled={isInUse(gameId)}>{children}</fieldset>
    </>
);
