import {invoke} from '../core/api';
import {saveSettings, settings} from '../core/state';
import {quit} from '../frame/quit';
import {Button} from '../parts/button';
import {Setting, Switch} from '../parts/controls';

export function LauncherSettings() {
    const now = settings.value!;
    return (
        <section class="settings">
            <h2>This launcher</h2>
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
