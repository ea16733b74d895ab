import {useSignal} from '@preact/signals';
import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import {account, saveSettings, settings} from '../../core/state';
import {Row, Select, Setting, Switch} from '../../parts/controls';
import {Text, Time} from '../../parts/typed-fields';

/// Downloads limited to so many MB a second; 0 lifts the limit.
const limits = [0, 1, 2, 5, 10, 20, 50].map(speed =>
    [String(speed * 1024), speed ? `${speed} MB/s` : 'No limit'] as const);

/// Offers this computer on the website, by a name that the player recognises there.
function WebsiteInstalls() {
    const {answer, refusal, look} = useAnswer(() => invoke('remote_install_status'), []);
    const chosen = useSignal<string | null>(null), now = answer.value;
    const name = chosen.value ?? now?.label ?? now?.default_label ?? '';
    const configure = (enabled: boolean, label: string) =>
        invoke('remote_install_configure', {enabled, label}).finally(look);
    const rename = async (label: string) => {
        if (now!.enabled) await configure(true, label);
        chosen.value = label;
    };
    const flip = (isOn: boolean) => configure(isOn, (chosen.value ??= name));       // which stays in the field
    const canStay = account.value!.remembered;
    return (
        <Row label="Installs from the website"
            hint={refusal.value || (canStay
                ? 'Choose a game there, and this PC installs it. Ends two hours after Tolvu is closed.'
                : 'For this, Tolvu has to remember you: see Account.')}>
            {now && canStay && (
                <span class="buttons">
                    <Text label="This PC’s name on the website" value={name} limit={48} change={rename} />
                    <Switch label="Installs from the website" isOn={now.enabled} change={flip} />
                </span>
            )}
        </Row>
    );
}

/// A change of one end of the hours, as long as it is not the other one too.
const apartFrom = (other: number, change: (minutes: number) => Promise<unknown>) => async (minutes: number) => {
    if (minutes === other) throw new Error('They would end as they begin. Change the other time first.');
    return change(minutes);
};

export function DownloadSettings() {
    const now = settings.value!;
    return (
        <section class="settings">
            <h2>Downloads and installs from the website</h2>
            <Setting label="Pause while a game runs" hint="Each game can have a rule of its own.">
                <Switch isOn={now.pauseDownloadsWhilePlaying}
                    change={pauseDownloadsWhilePlaying => saveSettings({pauseDownloadsWhilePlaying})} />
            </Setting>
            <Setting label="Speed limit" hint="For games, previews and mods together">
                <Select value={String(now.downloadLimitKib)}
                    change={limit => saveSettings({downloadLimitKib: Number(limit)})}
                    options={limits.some(([limit]) => limit === String(now.downloadLimitKib)) ? limits
                        : [...limits, [String(now.downloadLimitKib), `${now.downloadLimitKib} KiB/s`]]} />
            </Setting>
            <Setting label="Only at certain hours" hint="Keep Tolvu open at that time.">
                <Switch isOn={now.downloadSchedule} change={downloadSchedule => saveSettings({downloadSchedule})} />
            </Setting>
            {now.downloadSchedule && (
                <Row label="Hours">
                    <span class="buttons">
                        <Time label="From" value={now.downloadStart}
                            change={apartFrom(now.downloadEnd, downloadStart => saveSettings({downloadStart}))} />
                        <Time label="Until" value={now.downloadEnd}
                            change={apartFrom(now.downloadStart, downloadEnd => saveSettings({downloadEnd}))} />
                    </span>
                </Row>
            )}
            <WebsiteInstalls />
        </section>
    );
}
