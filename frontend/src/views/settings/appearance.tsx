import {placed} from '../../core/order';
import {collections, saveSettings, settings} from '../../core/state';
import {Button} from '../../parts/button';
import {Choice, Row, Select, Setting} from '../../parts/controls';
import {OrderChoice} from '../game-list';
import {shelves} from '../shelves';
import './appearance.css';

function Shelves() {
    const chosen = settings.value!.homeShelves;
    const nameOf = (id: string) => shelves[id]?.title ?? collections.value.find(one => one.id === id)?.name;
    const others = [...Object.keys(shelves), ...collections.value.map(({id}) => id)].filter(id => !chosen.includes(id));
    const change = (next: (shelves: string[]) => string[]) =>
        saveSettings(({homeShelves}) => ({homeShelves: next(homeShelves)}));
    const moveUp = (id: string) => change(shelves => placed(id, Math.max(0, shelves.indexOf(id) - 1), shelves));
    return (
        <Row label="Shelves"
            hint={'Above your games, once you have more than a dozen. Collections stand there at once, '
                + '“Ready to install” below.'}>
            <ol class="shelf-order">
                {chosen.map((id, at) => (
                    <li key={id}>
                        <span dir="auto">{nameOf(id)}</span>
                        <Button kind="quiet" icon="up" disabled={!at} aria-label={`Move ${nameOf(id)} up`}
                            act={() => moveUp(id)} />
                        <Button kind="quiet" icon="close" aria-label={`Remove ${nameOf(id)}`}
                            act={() => change(shelves => shelves.filter(one => one !== id))} />
                    </li>
                ))}
                {others.length > 0 && (
                    <li>
                        <Select label="Add a shelf" value="" change={id => change(shelves => [...shelves, id])}
                            options={others.map(id => [id, nameOf(id)!] as const)} />
                    </li>
                )}
            </ol>
        </Row>
    );
}

export function AppearanceSettings() {
    const now = settings.value!;
    return (
        <section class="settings">
            <h2>Appearance</h2>
            <Row label="Games as" hint="In the library, the catalogue and your collections">
                <Choice label="Games as" value={now.view} options={[['grid', 'Covers'], ['list', 'List']]}
                    change={view => saveSettings({view})} />
            </Row>
            <Row label="Size" hint="Of covers and rows">
                <Choice label="Size" value={now.density} change={density => saveSettings({density})}
                    options={[['comfortable', 'Comfortable'], ['compact', 'Compact']]} />
            </Row>
            <Setting label="Order" hint="Of the games in your library">
                <OrderChoice />
            </Setting>
            <Shelves />
        </section>
    );
}
