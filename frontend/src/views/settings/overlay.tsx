import {signal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {invoke} from '../../core/api';
import {keepLatest} from '../../core/latest';
import {queue} from '../../core/queue';
import type {OverlayStatus} from '../../core/records';
import {watch} from '../../core/watch';
import {Button} from '../../parts/button';
import {Row, Select, Setting, Switch} from '../../parts/controls';
import {shortcutName, shortcuts} from '../../parts/shortcut-name';

const status = signal<OverlayStatus | null>(null);
const look = keepLatest(status, () => invoke('overlay_status'));

const inTurn = queue();

/// The core takes both settings at once, so each change waits for the one before it.
const configure = (change: Partial<OverlayStatus['config']>) => inTurn(() =>
    invoke('overlay_configure', {config: {...status.value!.config, ...change}}).finally(look));

function Attach({now: {awaitingWindow, attachedWindow, config}}: {now: OverlayStatus}) {
    const hint = awaitingWindow ? `Switch to the game and press ${shortcutName(config.shortcut)} now.`
        : attachedWindow ? `It opens over “${attachedWindow}” too.`
        : 'One that you started without Tolvu, or a preview.';
    return (
        <Row label="Another game" hint={hint}>
            <Button disabled={awaitingWindow} act={() => invoke('overlay_arm_window').finally(look)}>Attach…</Button>
        </Row>
    );
}

export function OverlaySettings() {
    useEffect(() => watch(2, look), []);
    const now = status.value;
    if (!now) return null;
    const {config, error, registered, supported} = now;
    if (!supported) {
        return (
            <section class="settings">
                <h2>In-game overlay</h2>
                <p class="soft">Your desktop lets no program lie over another. Sign in to one that uses X11.</p>
            </section>
        );
    }
    return (
        <section class="settings">
            <h2>In-game overlay</h2>
            <Setting label="Open it over games" hint="Friends, notes and captures, without leaving the game.">
                <Switch isOn={config.enabled} change={enabled => configure({enabled})} />
            </Setting>
            <Setting label="Keys" hint="Another press gives the game back.">
                <Select value={config.shortcut} options={shortcuts} change={shortcut => configure({shortcut})} />
            </Setting>
            {registered && <Attach now={now} />}
            <Row label="How it looks">
                <Button act={() => invoke('overlay_preview')}>Show it</Button>
            </Row>
            {error && <p class="warning" role="status">{error}</p>}
        </section>
    );
}
