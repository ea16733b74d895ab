import {signal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {invoke} from '../core/api';
import {keepEqual} from '../core/equal';
import type {Capture, OverlayContext, RecordStatus} from '../core/records';
import {watch} from '../core/watch';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {Captures} from './captures';
import {shareButton, Shared} from './overlay-share';
import './overlay-captures.css';

const status = signal<RecordStatus | null>(null);
const captures = signal<Capture[]>([]);
const refusal = signal('');

async function look() {
    try {
        status.value = keepEqual(status.value, await invoke('overlay_record_status'));
        captures.value = keepEqual(captures.value, (await invoke('overlay_capture_list', {})).items);
        refusal.value = '';
    } catch (refused) {
        refusal.value = (refused as Error).message;
    }
}

const install = () => invoke('overlay_recorder_install').finally(look);

/// The picture is taken once the game is in front again.
async function takeScreenshot() {
    await invoke('overlay_screenshot');
    await invoke('overlay_close');
}

export function OverlayCaptures({playing}: {playing?: OverlayContext['playing']}) {
    useEffect(() => watch(1, look), []);
    const now = status.value;
    if (!now) return refusal.value ? <Empty title={refusal.value} /> : null;
    if (!now.installed) {
        return (
            <Empty title="Keep the moment">
                <p>Screenshots are taken by a recorder, which is installed once.</p>
                <Button kind="primary" icon="downloads" act={install} disabled={now.installing}>
                    {now.installing ? 'Installing the recorder' : 'Install the recorder'}
                </Button>
            </Empty>
        );
    }
    const hint = playing && !playing.attached && !captures.value.length ? 'F12 takes one while you play.' : '';
    const said = refusal.value || now.message || hint;
    return (
        <div class="overlay-captures">
            <div class="buttons">
                {playing && (
                    <Button kind="primary" icon="picture" act={takeScreenshot}
                        title={playing.attached ? 'Takes you back to the game' : 'F12 does so while you play'}>
                        Take a screenshot
                    </Button>
                )}
                <Button icon="folder" act={() => invoke('overlay_record_folder')}>Open the folder</Button>
                <Button kind="quiet" icon="refresh" act={install} disabled={now.installing} title="Installs it again">
                    Repair the recorder
                </Button>
            </div>
            {said && <p role="status" class="soft">{said}</p>}
            <Shared captures={captures.value} />
            <Captures items={captures.value} changed={look} more={shareButton} />
        </div>
    );
}
