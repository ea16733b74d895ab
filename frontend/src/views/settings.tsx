import {invoke} from '../core/api';
import {account, collections, saveSettings, settings} from '../core/state';
import {Button} from '../parts/button';
import {Choice, Row, Select, Setting, Switch, Time} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {tell} from '../parts/toast';
import {shelves, sortNames} from './library';
import {cancelSignIn, signIn, signOut} from './sign-in';
import './settings.css';

/// Downloads limited to so many MB a second; 0 lifts the limit.
const limits = [0, 1, 2, 5, 10, 20, 50].map(speed =>
    [String(speed * 1024), speed ? `${speed} MB/s` : 'No limit'] as const);

function Shelves() {
    const chosen = settings.value!.homeShelves;
    const nameOf = (id: string) => shelves[id]?.title ?? collections.value.find(one => one.id === id)?.name;
    const others = [...Object.keys(shelves), ...collections.value.map(({id}) => id)].filter(id => !chosen.includes(id));
    const shift = (at: number) => () => {
        const order = [...chosen];
        order.splice(at - 1, 2, order[at], order[at - 1]);
        return saveSettings({homeShelves: order});
    };
    return (
        <Row label="Shelves" hint="They stand above your games; “Ready to install” stands below.">
            <ol class="shelf-order">
                {chosen.map((id, at) => (
                    <li key={id}>
                        <span>{nameOf(id)}</span>
                        <Button kind="quiet" icon="up" disabled={!at} aria-label={`Move ${nameOf(id)} up`}
                            act={shift(at)} />
                        <Button kind="quiet" icon="close" aria-label={`Remove ${nameOf(id)}`}
                            act={() => saveSettings({homeShelves: chosen.filter(one => one !== id)})} />
                    </li>
                ))}
                {others.length > 0 && (
                    <li>
                        <Select label="Add a shelf" value="" change={id => saveSettings({homeShelves: [...chosen, id]})}
                            options={[['', 'Add a shelf…'], ...others.map(id => [id, nameOf(id)!] as const)]} />
                    </li>
                )}
            </ol>
        </Row>
    );
}

/// Shows what a saved arrangement holds before it takes the place of the present one.
async function openLayout() {
    const found = await invoke('library_layout_backup', {action: 'preview'});
    if (!found || found === true) return;
    const names = found.layout.collections.map(({name, games}) => `${name} (${games.length})`);
    confirm(
        'Use this arrangement?',
        `${names.length ? `Your collections will be: ${names.join(', ')}.` : 'It has no collections.'} `
            + 'It replaces the collections and shelves that you have now.',
        'Use it', () => invoke('library_layout_backup', {action: 'restore', ...found}));
}

async function saveBackup() {
    if (await invoke('export_backup')) tell('The backup is saved.');
}

async function saveLayout() {
    if (await invoke('library_layout_backup', {action: 'export'})) tell('The arrangement is saved.');
}

/// Who plays here, and for how long the launcher knows them.
function Player() {
    const {displayName, remembered, pending, error} = account.value!;
    const known = error ?? `Signed in ${remembered ? 'on this computer' : 'until you close Tolvu'}`;
    return (
        <Row label={displayName} hint={pending ? 'Finish in your browser.' : known}>
            <span class="buttons">
                {pending ? <Button act={cancelSignIn}>Cancel</Button>
                    : !remembered && <Button act={() => signIn(true)}>Remember me</Button>}
                <Button act={signOut}>Sign out</Button>
            </span>
        </Row>
    );
}

export function SettingsPage() {
    const now = settings.value!;
    return (
        <div class="page sheet">
            <header class="page-head"><h1>Settings</h1></header>

            <section class="settings">
                <h2>Account</h2>
                <Player />
                <Setting label="Offline mode"
                    hint={`Nothing is fetched from the network. Installed games can be played${
                        account.value!.remembered ? '' : ' until you close Tolvu'}.`}>
                    <Switch isOn={now.offline} change={offline => saveSettings({offline})} />
                </Setting>
            </section>

            <section class="settings">
                <h2>Library</h2>
                <Row label="Games as">
                    <Choice label="Games as" value={now.view} options={[['grid', 'Covers'], ['list', 'List']]}
                        change={view => saveSettings({view})} />
                </Row>
                <Row label="Size">
                    <Choice label="Size" value={now.density} change={density => saveSettings({density})}
                        options={[['comfortable', 'Comfortable'], ['compact', 'Compact']]} />
                </Row>
                <Setting label="Order">
                    <Select value={now.sort} options={sortNames} change={sort => saveSettings({sort})} />
                </Setting>
                <Shelves />
            </section>

            <section class="settings">
                <h2>Downloads</h2>
                <Setting label="Pause while a game runs">
                    <Switch isOn={now.pauseDownloadsWhilePlaying}
                        change={pauseDownloadsWhilePlaying => saveSettings({pauseDownloadsWhilePlaying})} />
                </Setting>
                <Setting label="Speed limit">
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

            <section class="settings">
                <h2>This launcher</h2>
                <Setting label="Stay in the tray when the window closes">
                    <Switch isOn={now.closeToTray} change={closeToTray => saveSettings({closeToTray})} />
                </Setting>
                <Setting label="Look for a new version at each start">
                    <Switch isOn={now.checkUpdatesOnStart}
                        change={checkUpdatesOnStart => saveSettings({checkUpdatesOnStart})} />
                </Setting>
                <Row label="Backup of the library"
                    hint="Games, collections, notes and play time in one file. Pictures stay out.">
                    <span class="buttons">
                        <Button act={saveBackup}>Save…</Button>
                        <Button act={async () => tell(await invoke('import_backup'))}>Merge one…</Button>
                    </span>
                </Row>
                <Row label="Arrangement of the library"
                    hint="Collections, shelves and view, for another computer of yours.">
                    <span class="buttons">
                        <Button act={saveLayout}>Save…</Button>
                        <Button act={openLayout}>Open one…</Button>
                    </span>
                </Row>
                <div class="buttons">
                    <Button kind="quiet" act={() => invoke('open_privacy')}>Privacy notice</Button>
                    <Button kind="quiet" act={() => invoke('quit_launcher')}>Quit Tolvu</Button>
                </div>
            </section>
        </div>
    );
}
