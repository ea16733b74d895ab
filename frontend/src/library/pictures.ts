// What a game’s picture is drawn with, as far as it outlives the page that shows it.
import type {Signal} from '@preact/signals';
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
