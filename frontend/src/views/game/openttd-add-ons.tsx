import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import type {Game} from '../../library/games';
import {Button} from '../../parts/button';
import {Row} from '../../parts/controls';

const standings = {
    available: 'Free music for the game, in many styles.',
    installed: 'Installed. The game plays it from its next start on.',
    modified: 'Its folder has files that you changed or added, so it stays as it is.',
};

/// What the launcher can add to OpenTTD.
export function AddOns({game}: {game: Game}) {
    const {answer: music, refusal, look} = useAnswer(() => invoke('openmsx_status'), [game.entry]);
    const isUnheard = music.value === 'installed' && game.entry!.testingSelected;
    const set = (install: boolean) => () => invoke('set_openmsx', {install}).finally(look);
    return (
        <section class="settings">
            <h2>Add-ons</h2>
            <Row label="OpenMSX"
                hint={isUnheard ? 'Installed for Stable.' : music.value ? standings[music.value] : refusal}>
                {music.value === 'available' && <Button icon="downloads" act={set(true)}>Add the music</Button>}
                {music.value === 'installed' && <Button icon="trash" act={set(false)}>Remove</Button>}
            </Row>
        </section>
    );
}
