import {invoke} from '../core/api';
import {Button} from '../parts/button';
import {Row} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {tell} from '../parts/toast';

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

export function LibrarySettings() {
    return (
        <section class="settings">
            <h2>Library and sync</h2>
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
        </section>
    );
}
