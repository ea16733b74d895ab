import {useEffect} from 'preact/hooks';
import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import type {SyncStatus} from '../../core/records';
import {isOffline} from '../../core/state';
import {sync, syncStatus} from '../../library/layout-sync';
import {Button} from '../../parts/button';
import {Row, Switch} from '../../parts/controls';
import {confirm} from '../../parts/dialog';
import {tell} from '../../parts/toast';
import {chooseLayout, startSync} from '../choose-layout';

/// Shows what a saved arrangement holds before it takes the place of the present one.
async function openLayout() {
    const found = await invoke('library_layout_backup', {action: 'preview'});
    if (!found || found === true) return;
    const names = found.layout.collections.map(
        ({name, rules, games}) => `${name} (${rules ? 'fills by itself' : games.length})`);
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

const hints: Partial<Record<SyncStatus['state'], string>> = {
    'offline': 'Waits until offline mode is off.',
    'unavailable': 'Your account does not offer this.',
    'conflict': 'Your library was changed here and on another PC.',
};

function Sync() {
    const {refusal} = useAnswer(() => sync('inspect'), [isOffline.value]);
    useEffect(() => void (refusal.value = ''), [syncStatus.value]);              // the account has answered since
    const turn = (isOn: boolean) => (isOn ? startSync() : sync('pause'));
    const {state = 'off', active = false} = syncStatus.value ?? {};
    return (
        <Row label="The same on all your PCs"
            hint={refusal.value || hints[state] || 'Collections, shelves and view follow your account.'}>
            <span class="buttons">
                {state === 'conflict' && <Button onClick={chooseLayout}>Choose…</Button>}
                {state !== 'unavailable' && (
                    <Switch isOn={active} label="The same on all your PCs" change={turn} />
                )}
            </span>
        </Row>
    );
}

export function LibrarySettings() {
    return (
        <section class="settings">
            <h2>Library and sync</h2>
            <Sync />
            <Row label="Backup of the library"
                hint="Games, collections, notes and play time in one file. Pictures stay out.">
                <span class="buttons">
                    <Button act={saveBackup}>Save…</Button>
                    <Button act={async () => tell(await invoke('import_backup'))}>Merge one…</Button>
                </span>
            </Row>
            <Row label="Arrangement of the library"
                hint="Collections, shelves and view, for another PC of yours.">
                <span class="buttons">
                    <Button act={saveLayout}>Save…</Button>
                    <Button act={openLayout}>Open one…</Button>
                </span>
            </Row>
        </section>
    );
}
