import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import type {LaunchProfiles} from '../../core/records';
import {runningOf} from '../../core/state';
import type {Game} from '../../library/games';
import {Row, Select, Setting} from '../../parts/controls';

/// The language that the game speaks. It stands where the game looks when it is started in the way that `profiles`
/// tell. The game can change it too, so it is asked for anew when it has ended.
export function GameLanguage({game: {id, entry}, profiles}: {game: Game; profiles: LaunchProfiles}) {
    const isPlaying = runningOf.value.has(id), testing = entry!.testingVersion;
    const {answer, refusal, change} =
        useAnswer(() => invoke('game_language', {gameId: id}), [entry, profiles, isPlaying]);
    if (refusal.value) return <Row label="Game language" hint={refusal} />;
    if (!answer.value) return null;
    const {languages, current, shared} = answer.value;
    if (shared)
        return <Row label="Game language" hint="All players of this computer share it. Change it in the game." />;
    const options = [['', 'As the game chooses'], ...languages.map(({file, name, localName}) =>
        [file, localName === name ? name : `${localName} (${name})`])] as [string, string][];
    if (!options.some(([file]) => file === current)) options.push([current, current]);
    const choose = (language: string) =>
        change(({revision}) => invoke('set_game_language', {gameId: id, expected: revision, language}));
    return (
        <Setting label="Game language" hint={testing && `Of Stable. Set that of ${testing} in the game.`}>
            <Select value={current} change={choose} options={options} />
        </Setting>
    );
}
