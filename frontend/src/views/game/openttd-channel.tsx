import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import {refresh} from '../../core/state';
import {size} from '../../core/words';
import {WorkProgress} from '../../game-parts/game-work';
import {installTesting, isInUse, lastWork} from '../../library/game-work';
import type {Game} from '../../library/games';
import {Button} from '../../parts/button';
import {Row} from '../../parts/controls';
import {confirm} from '../../parts/dialog';
import {tell} from '../../parts/toast';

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
    const work = lastWork(id, 'testing'), isInstalling = work?.state === 'running';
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
                        <Button act={choose} disabled={isInUse(id)}>
                            {testingSelected ? 'Use Stable' : 'Use Testing'}
                        </Button>
                        <Button icon="trash" onClick={leave} disabled={isInUse(id)}>Remove Testing…</Button>
                    </span>
                </Row>
            ) : (
                <>
                    <Row label={`Testing, ${version}`}
                        hint={(
                            <>
                                The next version, beside yours and with settings of its own. {size(downloadBytes!)} to
                                download. <a href={source}>What is new</a>
                            </>
                        )}>
                        <Button icon="downloads" act={installTesting} disabled={isInstalling || isInUse(id)}>
                            Install Testing
                        </Button>
                    </Row>
                    {isInstalling && <WorkProgress work={work} />}
                </>
            )}
        </section>
    );
}
