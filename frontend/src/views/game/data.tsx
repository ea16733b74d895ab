// Games that come without their data: it is free, or the player has it on a disc.
import {useEffect, useRef} from 'preact/hooks';
import {useAnswer} from '../../core/answer';
import type {Entry, GameWork} from '../../core/records';
import {duration} from '../../core/words';
import * as episodes from '../../library/free-episodes';
import {lastWork} from '../../library/game-work';
import {Button} from '../../parts/button';
import {tell} from '../../parts/toast';
import './data.css';

export function FreeEpisode({entry}: {entry: Entry}) {
    const {gameId} = entry, isComing = episodes.coming.value.includes(gameId);
    const {answer: isMissing} = useAnswer(() => episodes.isMissing(gameId), [entry, isComing]);
    const get = async () => tell(await episodes.get(gameId));
    return isMissing.value && (
        <Button icon="downloads" disabled={isComing} act={get}>
            {isComing ? 'Getting the free episode…' : 'Get the free episode'}
        </Button>
    );
}

export function PreparationStanding({work: {state, seconds, message}}: {work: GameWork}) {
    if (state === 'failed' || state === 'cancelled') return <p role="alert" class="reason">{message}</p>;
    return <small>{state === 'running' && <strong>{duration(seconds)} </strong>}{message}</small>;
}

async function readLog(gameId: string) {
    const answer = await fetch(`/setup-logs/${gameId}`, {cache: 'no-store'});
    return answer.ok ? answer.text() : '';
}

/// What the program says that reads the player's disc image, until the game is ready.
export function SetupLog({gameId}: {gameId: string}) {
    const {state, seconds} = lastWork(gameId, 'preparation') ?? {state: 'complete'};
    const {answer, look} = useAnswer(() => readLog(gameId)), shown = useRef<HTMLPreElement>(null);
    useEffect(() => {
        if (state !== 'complete') void look();
    }, [state, seconds]);
    useEffect(() => shown.current?.scrollTo(0, shown.current.scrollHeight), [answer.value]);
    return state !== 'complete' && answer.value !== null && (
        <pre ref={shown} class="setup-log" tabIndex={0} aria-label="What the setup says">{answer.value}</pre>
    );
}
