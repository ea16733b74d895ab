import {useEffect, useLayoutEffect, useRef} from 'preact/hooks';
import {watch} from '../../core/watch';
import {agree, heard, notes, open, refusal, write} from '../../library/notebook';
import {look, pin} from '../../library/pinned-note';
import {OverlayPin} from './pin';
import './notes.css';

/// An attached game has no page.
export function OverlayNotes({gameId, hasPage}: {gameId: string; hasPage: boolean}) {
    const field = useRef<HTMLTextAreaElement>(null);
    useLayoutEffect(() => void open(gameId), [gameId]);
    // Another computer may have written, or the service answers again.
    useEffect(() => watch(10, () => agree(gameId)), [gameId]);
    useEffect(() => field.current!.focus(), []);
    const change = (text: string) => {
        write(gameId, text);
        if (look.value) pin(text, look.value).catch(() => (look.value = null));
    };
    return (
        <div class="notebook">
            {refusal.value && <p class="warning" role="status">{refusal}</p>}
            <textarea ref={field} value={notes.value} maxLength={12_000} aria-label="Notes"
                placeholder={heard.value || refusal.value ? 'Where you are going, what the door’s code was …'
                    : 'Looking for your notes … You can write already.'}
                onInput={event => change(event.currentTarget.value)} />
            {hasPage && <small>They stand on the game’s page too, under “Noted while playing”.</small>}
            <OverlayPin gameId={gameId} text={notes.value} />
        </div>
    );
}
