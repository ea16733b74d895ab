import type {Capture, ClipRange} from '../core/records';
import {path, size} from '../core/words';
import {Button} from '../parts/button';
import {Progress} from '../parts/controls';
import {tell} from '../parts/toast';
import {exportCapture, saving, stopExport} from './exports';
import './capture-export.css';

interface ExportProps {
    one: Capture;
    clip?: ClipRange;
    /// Lets go of what the core would have to end first.
    makeRoom?: () => void;
    children: string;
}

/// Saves a capture, or a part of a film. The player may have closed it by the end.
export function Export({one, clip, makeRoom, children}: ExportProps) {
    const save = async () => {
        makeRoom?.();
        const saved = await exportCapture(one, clip);
        if (saved) tell(`Saved as ${path(saved)}`);
    };
    return <Button icon="downloads" act={save} disabled={!!saving.value}>{children}</Button>;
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
