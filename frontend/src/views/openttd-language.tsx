import {useAnswer} from '../core/answer';
import {invoke} from '../core/api';
import {runningOf} from '../core/state';
import type {Game} from '../library/games';
import {Row, Select, Setting} from '../parts/controls';

/// The language that the game speaks. The game can change it too, so it is asked for anew when it has ended.
export function GameLanguage({game: {id, entry}}: {game: Game}) {
    const {answer, refusal, look} = useAnswer(() => invoke('game_language', {gameId: id}), [entry, runningOf.value.has(id)]);
    if (!answer.value) return refusal.value ? <Row label="Game language" hint={refusal} /> : null;
    const {languages, current, revision, shared} = answer.value;
    const options = languages.map(({file, name, localName}) =>
        [file, localName === name ? name : `${localName} (${name})`] as const);
    const isListed = !current || languages.some(({file}) => file === current);
    const change = async (language: string) => {
        try {
            answer.value = await invoke('set_game_language', {gameId: id, expected: revision, language});
        } catch (refused) {
            await look();                                     // so that the next try goes by what holds now
            throw refused;
        }
    };
    const hint = shared ? 'All players of this computer share it. Change it in the game.'
        : entry!.testingVersion ? `Of Stable. Set that of ${entry!.testingVersion} in the game.` : undefined;
    if (shared) return <Row label="Game language" hint={hint} />;
    return (
        <Setting label="Game language" hint={hint}>
            <Select value={current} change={change}
                options={[['', 'As the game chooses'], ...(isListed ? [] : [[current, current] as const]), ...options]} />
        </Setting>
    );
}
