import {useSignal} from '@preact/signals';
import type {Capture, ClipRange} from '../core/records';
import {size} from '../core/words';
import {exportCapture, saving, stopExport} from '../library/exports';
import {Button} from '../parts/button';
import {Progress} from '../parts/controls';
import './capture-export.css';

interface ExportProps {
    one: Capture;
    clip?: ClipRange;
    /// Lets go of what the core would have to end first.
    makeRoom?: () => void;
    children: string;
}

/// Saves a capture, or a part of a film, and says so until another part is chosen.
export function Export({one, clip, makeRoom, children}: ExportProps) {
    const saved = useSignal<{clip?: ClipRange; path: string | false} | null>(null), last = saved.value;
    const save = async () => {
        makeRoom?.();
        saved.value = {clip, path: await exportCapture(one, clip)};
    };
    return (
        <>
            {last?.path && last.clip === clip && (
                <small role="status" class="good" data-hint={last.path}>Saved</small>
            )}
            <Button icon="downloads" act={save} disabled={!!saving.value}>{children}</Button>
        </>
    );
}

/// What is being saved, also when its film was closed.
export function ExportProgress() {
    if (!saving.value) return null;
    const {done, total} = saving.value;
    return (
        <div class="export-progress">
            <small>{total ? `Saving ${size(done)} of ${size(total)}` : 'Saving a part of a film'}</small>
            <Progress label="Export" share={total ? done / total : undefined} />
            <Button act={stopExport}>Cancel</Button>
        </div>
    );
}
