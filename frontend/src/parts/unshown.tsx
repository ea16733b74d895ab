import type {ReadonlySignal} from '@preact/signals';
import type {ComponentChildren} from 'preact';
import {isOffline} from '../core/state';
import {Button} from './button';
import {Empty} from './controls';
import './unshown.css';

interface Props {
    /// What the player does not see now. Without it there is something to see, which may be old.
    title?: string;
    refusal: ReadonlySignal<string>;
    look: () => Promise<unknown>;
    /// Another way on.
    children?: ComponentChildren;
}

/// Stands in place of what the core or a service refuses to tell, or above what it told before. No service is asked in
/// offline mode.
export function Unshown({title, refusal, look, children}: Props) {
    const main = title ? 'primary' : 'plain';
    const told = (
        <>
            <p role="alert">{refusal}</p>
            <div class="buttons">
                {isOffline.value && <a class={`button ${main}`} href="#/settings">Open Settings</a>}
                <Button kind={isOffline.value ? 'plain' : main} act={look}>Try again</Button>
                {children}
            </div>
        </>
    );
    return title ? <Empty title={title}>{told}</Empty> : <div class="untold">{told}</div>;
}

/// Stands there until the service has answered.
export const Waiting = () => <p class="waits soft" role="status">Waiting for the marketplace…</p>;
