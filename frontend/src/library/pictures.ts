// What a game’s picture is drawn with, as far as it outlives the page that shows it.
import {signal, type Signal} from '@preact/signals';
import {invoke} from '../core/api';
import type {Commands} from '../core/commands';
import {queue} from '../core/queue';
import type {PackTuning, PictureReport} from '../core/records';

export type PictureChange = Partial<Omit<Parameters<Commands['exe_rtx_set_auto_upscale']>[0], 'gameId'>>;

/// The core takes whole records: each change waits for the one before it, and then sends what holds by then.
const inTurn = queue();

export const savePicture = (gameId: string, report: Signal<PictureReport>, change: PictureChange) =>
    inTurn(async () => {
        const enabled = report.peek().settings.autoAttachUpscaler;
        report.value = await invoke('exe_rtx_set_auto_upscale', {gameId, enabled, ...change});
    });

export const saveTuning = (gameId: string, report: Signal<PictureReport>, change: Partial<PackTuning>) =>
    inTurn(async () => {
        const tuning = {...report.peek().settings.experimentalTuning, ...change};
        report.value = await invoke('exe_rtx_save_experimental_tuning', {gameId, tuning});
    });

/// The games that get newer libraries now. These may have to be fetched first, while the player looks at other pages.
export const upgrading = signal<string[]>([]);
const end = (gameId: string) => void (upgrading.value = upgrading.peek().filter(one => one !== gameId));

export async function upgrade(gameId: string) {
    upgrading.value = [...upgrading.peek(), gameId];
    try {
        await invoke('exe_rtx_apply_dlss_upgrade', {gameId});
    } catch (refusal) {
        if (upgrading.peek().includes(gameId)) throw refusal;
    } finally {
        end(gameId);
    }
}

export async function cancelUpgrade(gameId: string) {
    end(gameId);                                              // so that nobody is told what they asked for
    await invoke('cancel_library_move', {gameId});
}
