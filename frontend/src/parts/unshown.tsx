import type {ReadonlySignal} from '@preact/signals';
import {isOffline} from '../core/state';
import {Button} from './button';
import {Empty} from './controls';
import './unshown.css';

interface Props {
    /// What the player does not see now.
    title: string;
    refusal: ReadonlySignal<string>;
    look: () => Promise<unknown>;
}

/// Stands in place of what the core or a service refuses to tell. No service is asked in offline mode.
export const Unshown = ({title, refusal, look}: Props) => (
    <Empty title={title}>
        <p role="alert">{refusal}</p>
        <div class="buttons">
            {isOffline.value && <a class="button plain" href="#/settings">Open Settings</a>}
            <Button kind="primary" act={look}>Try again</Button>
        </div>
    </Empty>
);

/// Stands there until the service has answered.
export const Waiting = () => <p class="waits soft" role="status">Waiting for the marketplace…</p>;
