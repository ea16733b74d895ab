import {saveSettings, settings} from '../core/state';
import {Row, Select, Setting, Switch, Time} from '../parts/controls';

/// Downloads limited to so many MB a second; 0 lifts the limit.
const limits = [0, 1, 2, 5, 10, 20, 50].map(speed =>
    [String(speed * 1024), speed ? `${speed} MB/s` : 'No limit'] as const);

export function DownloadSettings() {
    const now = settings.value!;
    return (
        <section class="settings">
            <h2>Downloads</h2>
            <Setting label="Pause while a game runs" hint="Each game can have a rule of its own.">
                <Switch isOn={now.pauseDownloadsWhilePlaying}
                    change={pauseDownloadsWhilePlaying => saveSettings({pauseDownloadsWhilePlaying})} />
            </Setting>
            <Setting label="Speed limit" hint="For all downloads together">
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
                            change={downloadStart => saveSettings({downloadStart})} />
                        <Time label="Until" value={now.downloadEnd}
                            change={downloadEnd => saveSettings({downloadEnd})} />
                    </span>
                </Row>
            )}
        </section>
    );
}
