import {signal} from '@preact/signals';
import {Button} from './button';
import './toast.css';

interface Told {
    text: string;
    undo?: () => Promise<unknown>;
}

const told = signal<Told | null>(null);
let ends = 0;

/// Says briefly what was done, with a way back where there is one.
export function tell(text: string, undo?: () => Promise<unknown>) {
    told.value = {text, undo};
    clearTimeout(ends);
    ends = setTimeout(() => (told.value = null), undo ? 10_000 : 6_000);
}

export function Toast() {
    const now = told.value;
    const takeBack = async () => {
        await now!.undo!();
        told.value = null;
    };
    return (
        <div class="toast" role="status">
            {now && (
                <div>
                    {now.text}
                    {now.undo && <Button act={takeBack}>Undo</Button>}
                    <Button kind="quiet" icon="close" aria-label="Dismiss" onClick={() => (told.value = null)} />
                </div>
            )}
        </div>
    );
}
