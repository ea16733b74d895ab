import {useEffect, useRef} from 'preact/hooks';
import {notes, open, refusal, write} from '../library/notebook';
import {look, pin} from '../library/pinned-note';
import {OverlayPin} from './overlay-pin';
import './overlay-notes.css';

export function OverlayNotes({gameId}: {gameId: string}) {
    const field = useRef<HTMLTextAreaElement>(null), isThere = notes.value !== null;
    useEffect(() => {
        // Perhaps the player was elsewhere to end what kept them from being saved.
        const again = () => void (refusal.value && open(gameId));
        void open(gameId);
        addEventListener('focus', again);
        return () => removeEventListener('focus', again);
    }, [gameId]);
    useEffect(() => field.current?.focus(), [isThere]);
    const change = (text: string) => {
        write(gameId, text);
        if (look.value) pin(text, look.value).catch(() => (look.value = null));
    };
    return (
        <div class="notebook">
            {refusal.value && <p class="warning" role="status">{refusal}</p>}
            {isThere && (
                <textarea ref={field} value={notes.value!} maxLength={12_000} aria-label="Notes"
                    placeholder="Where you are going, what the door’s code was …"
                    onInput={event => change(event.currentTarget.value)} />
            )}
            {isThere && <OverlayPin gameId={gameId} text={notes.value!} />}
        </div>
    );
}
