// Games that come without their data: it is free, or the player has it on a disc.
import {useEffect, useRef} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import {invoke} from '../core/api';
import type {Entry, Preparation} from '../core/records';
import {preparationOf} from '../core/state';
import {duration} from '../core/words';
import {Button} from '../parts/button';
import {tell} from '../parts/toast';
import './game-data.css';

const episodes: Record<string, 'install_diablo_shareware' | 'install_rigel_shareware'> = {
    devilutionx: 'install_diablo_shareware',
    rigelengine: 'install_rigel_shareware',
};

export function FreeEpisode({entry}: {entry: Entry}) {
    const {gameId} = entry, command = episodes[gameId];
    const {answer: isMissing, look} =
        useAnswer(async () => !!command && invoke('lacks_free_episode', {gameId}), [command, entry]);
    const get = async () => {
        tell(await invoke(command));
        await look();
    };
    return isMissing.value && <Button icon="downloads" act={get}>Get the free episode</Button>;
}

export function PreparationStanding({preparation: {status, seconds, message}}: {preparation: Preparation}) {
    if (status === 'failed') return <p role="alert" class="reason">{message}</p>;
    return <small>{status === 'preparing' && <strong>{duration(seconds)} </strong>}{message}</small>;
}

async function readLog(gameId: string) {
    const answer = await fetch(`/setup-logs/${gameId}`, {cache: 'no-store'});
    return answer.ok ? answer.text() : '';
}

/// What the program says that reads the player's disc image, until the game is ready.
export function SetupLog({gameId}: {gameId: string}) {
    const {status, seconds} = preparationOf.value.get(gameId) ?? {status: 'complete'};
    const {answer, look} = useAnswer(() => readLog(gameId)), shown = useRef<HTMLPreElement>(null);
    useEffect(() => {
        if (status !== 'complete') void look();
    }, [status, seconds]);
    useEffect(() => shown.current?.scrollTo(0, shown.current.scrollHeight), [answer.value]);
    return status !== 'complete' && answer.value !== null && (
        <pre ref={shown} class="setup-log" tabIndex={0} aria-label="What the setup says">{answer.value}</pre>
    );
}
