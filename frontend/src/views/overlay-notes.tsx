import {useEffect, useRef} from 'preact/hooks';
import {notes, open, refusal, write} from '../library/notebook';
import './overlay-notes.css';

export function OverlayNotes({gameId}: {gameId: string}) {
    const field = useRef<HTMLTextAreaElement>(null), isThere = notes.value !== null;
    useEffect(() => void open(gameId), [gameId]);
    useEffect(() => field.current?.focus(), [isThere]);
    return (
        <div class="notebook">
            {refusal.value && <p class="warning" role="status">{refusal}</p>}
            {isThere && (
                <textarea ref={field} value={notes.value!} maxLength={12_000} aria-label="Notes"
                    placeholder="Where you are going, what the door’s code was …"
                    onInput={event => write(gameId, event.currentTarget.value)} />
            )}
        </div>
    );
}
