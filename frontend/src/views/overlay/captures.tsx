import {effect, signal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {Captures, OlderCaptures} from '../../captures/captures';
import {invoke} from '../../core/api';
import {keepLatest, withReason} from '../../core/latest';
import * as memory from '../../core/memory';
import type {CaptureList, FilmOptions, OverlayContext, RecordStatus} from '../../core/records';
import {watch} from '../../core/watch';
import {position} from '../../core/words';
import {Button} from '../../parts/button';
import {Choice, Empty, Row, Switch} from '../../parts/controls';
import {shareButton, Shared} from './share';

const status = signal<RecordStatus | null>(null);
const captures = signal<CaptureList>({items: [], limit: 0});
const refusal = signal('');

/// The overlay's page is made anew each time; how the player films stays.
const wanted = signal<FilmOptions>({
    audio: true, replaySeconds: 60, ...memory.readRecord<Partial<FilmOptions>>('filming'),
});
effect(() => memory.write('filming', JSON.stringify(wanted.value)));
const want = (change: Partial<FilmOptions>) => (wanted.value = {...wanted.value, ...change});

const lengths = [['30', '30 s'], ['60', '1 min'], ['120', '2 min']] as const;

const lookAtStatus = keepLatest(status, () => invoke('overlay_record_status'));
const lookAtCaptures = keepLatest(captures, () => invoke('overlay_capture_list', {}));
const look = withReason(refusal, () => lookAtStatus().then(lookAtCaptures));

const install = () => invoke('overlay_recorder_install').finally(look);
const stop = () => invoke('overlay_record_stop').finally(look);
const save = () => invoke('overlay_replay_save').finally(look);

/// Only the game is filmed, so the overlay goes out of the way.
const inGame = (command: 'overlay_screenshot' | 'overlay_record_start' | 'overlay_replay_start') => async () => {
    const options = {...wanted.value, audio: wanted.value.audio && !!status.value?.audioSupported};
    await (command === 'overlay_screenshot' ? invoke(command) : invoke(command, {options}));
    await invoke('overlay_close');
};

/// What runs, and what it has.
function Filming({now}: {now: RecordStatus}) {
    const waits = now.phase === 'armed' && 'Begins when you are back in the game.';
    const loses = now.seconds > 0 && now.mode === 'replay';
    const end = (
        <Button icon="stop" act={stop} title={loses ? 'What is not saved is dropped' : undefined}>
            {waits ? 'Cancel' : 'Stop'}
        </Button>
    );
    if (now.mode === 'recording') return <Row label="Recording" hint={waits || position(now.seconds)}>{end}</Row>;
    const kept = `${position(now.seconds)} of ${position(now.replaySeconds)} kept`;
    const pause = now.seconds ? `${kept}, paused while you are here`
        : 'Empty. It goes on in the game where you started it.';
    return (
        <Row label="Replay buffer" hint={waits || (now.phase === 'paused' ? pause : kept)}>
            <span class="buttons">
                {now.seconds > 0 && <Button kind="primary" act={save}>Save the last {now.seconds} seconds</Button>}
                {end}
            </span>
        </Row>
    );
}

function Begin({now, hasKeys}: {now: RecordStatus; hasKeys: boolean}) {
    const {replaySeconds, audio} = wanted.value;
    const saves = hasKeys ? 'Ctrl + Shift + F10 saves' : 'save here';
    return (
        <>
            <Row label="Recording" hint="Until you leave the game or open this overlay, for an hour at most">
                <Button act={inGame('overlay_record_start')}>Record</Button>
            </Row>
            <Row label="Replay buffer" hint={`Runs for an hour at most; ${saves} what just happened`}>
                <span class="buttons">
                    <Choice label="How much it keeps" value={String(replaySeconds) as '60'} options={lengths}
                        change={length => want({replaySeconds: Number(length) as 60})} />
                    <Button act={inGame('overlay_replay_start')}>Start</Button>
                </span>
            </Row>
            <Row label="With the game’s sound"
                hint={now.audioSupported ? 'No other program is heard' : 'This PC has no sound to record'}>
                {now.audioSupported && (
                    <Switch label="With the game’s sound" isOn={audio} change={isOn => want({audio: isOn})} />
                )}
            </Row>
        </>
    );
}

interface Props {
    playing?: OverlayContext['playing'];
    write: (handle: string) => void;
}

export function OverlayCaptures({playing, write}: Props) {
    useEffect(() => watch(1, look), []);
    const now = status.value;
    if (!now) return refusal.value ? <Empty title={refusal.value} /> : null;
    if (!now.installed) {
        return (
            <Empty title="Keep the moment">
                <p>Screenshots and films are made by a recorder, which is installed once.</p>
                <Button kind="primary" icon="downloads" act={install} disabled={now.installing}>
                    {now.installing ? 'Installing the recorder' : 'Install the recorder'}
                </Button>
            </Empty>
        );
    }
    const {items} = captures.value, said = refusal.value || now.message, hasKeys = !!playing?.launched;
    return (
        <div class="sections">
            {(playing || now.mode) && (
                <section class="settings">
                    {playing && (
                        <Row label="Screenshot" hint={hasKeys && 'F12 takes one while you play'}>
                            <Button kind={now.mode ? 'plain' : 'primary'} icon="picture" disabled={now.screenshotBusy}
                                act={inGame('overlay_screenshot')}>
                                Take one
                            </Button>
                        </Row>
                    )}
                    {now.mode ? <Filming now={now} /> : <Begin now={now} hasKeys={hasKeys} />}
                </section>
            )}
            {said && <p role="status" class="soft">{said}</p>}
            <Shared captures={items} write={write} />
            <section>
                <h2>
                    Captures
                    <span class="buttons">
                        <Button kind="quiet" icon="folder" act={() => invoke('overlay_record_folder')}>
                            Open the folder
                        </Button>
                        <Button kind="quiet" icon="refresh" act={install} disabled={now.installing || !!now.mode}
                            title="Installs it again">
                            Repair the recorder
                        </Button>
                    </span>
                </h2>
                {!items.length && <p class="soft">Your captures appear here.</p>}
                <OlderCaptures list={captures.value} />
                <Captures items={items} changed={look} more={shareButton} />
            </section>
        </div>
    );
}
