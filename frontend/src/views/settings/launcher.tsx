import {useEffect} from 'preact/hooks';
import {invoke} from '../../core/api';
import type {LauncherUpdate} from '../../core/records';
import {saveSettings, settings} from '../../core/state';
import {checkForUpdates, lookAtUpdate, update} from '../../core/updates';
import {watch} from '../../core/watch';
import {ago, joined} from '../../core/words';
import {Button} from '../../parts/button';
import {Progress, Row, Setting, Switch} from '../../parts/controls';
import {WithoutLinks} from '../../parts/links';
import {MarkedText} from '../../parts/marked-text';
import {quit, restartToUpdate} from '../../session/quit';

/// Where the launcher cannot write its own program, or knows nobody whose versions count.
const isUnavailable = ({errorCode}: LauncherUpdate) => errorCode === 'no_updater';
const reason = 'Whoever installed Tolvu here updates it: you may not change its folder, or it was built without a key '
    + 'for updates.';

const shareOf = ({downloaded, total}: LauncherUpdate) => (total ? downloaded / total : undefined);

/// What the updater does, or did last.
function told(now: LauncherUpdate): string {
    switch (now.status) {
        case 'checking': return 'Looking for a newer version…';
        case 'current': return joined(' · ', 'Up to date', now.checkedAt !== null && `looked ${ago(now.checkedAt)}`);
        case 'downloading': return `Version ${now.version} is on its way.`;
        case 'ready': return joined(' ', `Version ${now.version} is ready.`, now.restartBlocked ?? '');
        case 'installing': return 'Restarting…';
        case 'paused': return 'The download of the next version is paused.';
        case 'error': return joined(' ', now.error!, isUnavailable(now) && reason);
        case 'offline': return 'Looks for newer versions when offline mode is off.';
        case 'idle': return '';
    }
}

export function Version({now}: {now: LauncherUpdate}) {
    const isAtWork = ['checking', 'downloading', 'installing', 'offline'].includes(now.status);
    return (
        <>
            <Row label={`Version ${now.currentVersion}`} hint={told(now)}>
                {now.status === 'ready' ? (
                    <Button kind="primary" disabled={!!now.restartBlocked} act={restartToUpdate}>
                        Restart to update
                    </Button>
                ) : <Button disabled={isAtWork} act={checkForUpdates}>Check for updates</Button>}
            </Row>
            {now.status === 'downloading' && <Progress share={shareOf(now)} label="Download of the next version" />}
            {/* Any channel can say what it likes of a release: only the release itself is signed. */}
            {now.status === 'ready' && now.notes && <WithoutLinks><MarkedText text={now.notes} /></WithoutLinks>}
        </>
    );
}

export function LauncherSettings() {
    const now = settings.value!, next = update.value, canUpdate = next && !isUnavailable(next);
    useEffect(() => watch(1, () => lookAtUpdate().catch(() => {})), []);
    const flip = (automatic: boolean) => invoke('launcher_update_preferences', {automatic}).then(lookAtUpdate);
    return (
        <section class="settings">
            <h2>This launcher</h2>
            {next && <Version now={next} />}
            {canUpdate && (
                <Setting label="Update automatically" hint="New versions are fetched, and wait until you restart.">
                    <Switch isOn={next.automatic} change={flip} />
                </Setting>
            )}
            {canUpdate && !next.automatic && (
                <Setting label="Check for updates when Tolvu opens">
                    <Switch isOn={now.checkUpdatesOnStart}
                        change={checkUpdatesOnStart => saveSettings({checkUpdatesOnStart})} />
                </Setting>
            )}
            <Setting label="Stay in the tray when the window closes">
                <Switch isOn={now.closeToTray} change={closeToTray => saveSettings({closeToTray})} />
            </Setting>
            <div class="buttons">
                <Button kind="quiet" act={() => invoke('open_privacy')}>Privacy notice</Button>
                <Button kind="quiet" act={quit}>Quit Tolvu</Button>
            </div>
        </section>
    );
}
