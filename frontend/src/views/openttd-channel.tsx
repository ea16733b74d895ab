import {signal} from '@preact/signals';
import {useAnswer} from '../core/answer';
import {invoke, listen} from '../core/api';
import type {StorageProgress} from '../core/records';
import {refresh, runningOf} from '../core/state';
import {size} from '../core/words';
import type {Game} from '../library/games';
import {Button} from '../parts/button';
import {Progress, Row} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {tell} from '../parts/toast';

const isInstalling = signal(false);                           // also while the player looks at other pages
const arrived = signal<StorageProgress | null>(null);
listen('tolvu-testing-progress', progress => (arrived.value = progress));

async function install() {
    isInstalling.value = true;
    try {
        tell(await invoke('change_openttd_channel', {action: 'install-testing'}));
        await refresh();
    } finally {
        isInstalling.value = false;
        arrived.value = null;
    }
}

const stop = () => invoke('cancel_library_move', {gameId: arrived.value!.gameId});

/// How far it is. It takes its place only when nobody plays.
function Installing({isPlaying}: {isPlaying: boolean}) {
    const {done, total} = arrived.value ?? {done: 0, total: 0};
    return (
        <>
            {done < total ? `${size(done)} of ${size(total)}`
                : isPlaying ? 'It takes its place when you stop playing.' : 'Being installed…'}
            <Progress label="Installing" share={done < total ? done / total : undefined} />
        </>
    );
}

async function remove() {
    tell(await invoke('change_openttd_channel', {action: 'remove-testing'}));
    await refresh();
}

/// The game's next version, which the player can try beside the settled one.
export function ReleaseChannel({game: {id, entry}}: {game: Game}) {
    const {answer, refusal} = useAnswer(() => invoke('openttd_testing_release'), [entry]);
    const {testingVersion: installed, testingSelected, versionLabel} = entry!;
    if (!answer.value && !installed) return refusal.value ? <p class="soft">{refusal}</p> : null;
    const {version, downloadBytes, source} = answer.value ?? {};
    const choose = () =>
        invoke('change_openttd_channel', {action: testingSelected ? 'use-stable' : 'use-testing'});
    const leave = () =>
        confirm(`Remove Testing, ${installed}?`, 'Its saves and settings stay on this computer.', 'Remove', remove);
    return (
        <section class="settings">
            <h2>Release channel</h2>
            {installed ? (
                <Row label={`Play opens ${testingSelected ? `Testing, ${installed}` : `Stable, ${versionLabel}`}`}
                    hint="Each has settings and saves of its own.">
                    <span class="buttons">
                        <Button act={choose}>{testingSelected ? 'Use Stable' : 'Use Testing'}</Button>
                        <Button icon="trash" onClick={leave}>Remove Testing…</Button>
                    </span>
                </Row>
            ) : (
                <Row label={`Testing, ${version}`}
                    hint={isInstalling.value ? <Installing isPlaying={runningOf.value.has(id)} /> : (
                        <>
                            The next version, beside yours and with settings of its own. {size(downloadBytes!)} to
                            download. <a href={source}>What is new</a>
                        </>
                    )}>
                    <span class="buttons">
                        {arrived.value && <Button kind="quiet" act={stop}>Cancel</Button>}
                        <Button icon="downloads" act={install} disabled={isInstalling.value}>Install Testing</Button>
                    </span>
                </Row>
            )}
        </section>
    );
}
