import {invoke, Refusal} from '../core/api';

/// Starts a game. When no runner for Windows programs is there, the player also learns what to do about it.
export async function play(gameId: string, command: 'launch_game' | 'launch_offline_game' = 'launch_game') {
    try {
        await invoke(command, {gameId});
    } catch (refusal) {
        const {message} = refusal as Error;
        throw message !== 'Could not start the game.' ? refusal : new Refusal(
            `${message} Windows programs need a runner: install Wine, or name another one in runner.json in the `
            + 'launcher’s configuration folder.');
    }
}
