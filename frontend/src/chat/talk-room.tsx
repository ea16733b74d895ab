import type {ComponentChildren} from 'preact';
import {Conversation} from './conversation';
import {People} from './people';
import {chosen, personOf, refusal} from './talk';
import './talk-room.css';

/// Everybody on the left, with what else the window has to say of them below, and the open conversation on the right.
export function TalkRoom({children}: {children?: ComponentChildren}) {
    return (
        <>
            {refusal.value && <p class="warning" role="status">{refusal}</p>}
            <div class={`talk ${personOf.value.has(chosen.value) ? 'with-somebody' : ''}`}>
                <People>{children}</People>
                <Conversation />
            </div>
        </>
    );
}
