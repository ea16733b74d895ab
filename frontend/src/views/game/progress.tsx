import {invoke} from '../../core/api';
import {progress} from '../../core/state';
import {ago, joined, path} from '../../core/words';
import {Emblem} from '../../cover/emblem';
import {measured, seriesOf, standing, type Coming, type Reached} from '../../library/achievements';
import type {Game} from '../../library/games';
import {Button} from '../../parts/button';
import {Progress, Row} from '../../parts/controls';
import {GameSaves, hasSaves} from './saves';
import {hasSaveFiles, SaveFiles} from './save-files';
import './progress.css';

/// What came while the player was here appears one after the other.
const isNew = ({at}: Reached) => Math.abs(Date.now() - at) < 15_000;

function ReachedOnes({game, reached}: {game: Game; reached: Reached[]}) {
    let place = 0;
    return (
        <ul class="emblems">
            {reached.map(one => (
                <li key={one.id} class={isNew(one) ? 'new' : ''} style={isNew(one) ? {'--place': place++} : undefined}>
                    <Emblem game={game.title} name={one.id} />
                    <strong>{one.title}</strong>
                    <small>{one.text}</small>
                    <small class="when">{ago(one.at)}</small>
                </li>
            ))}
        </ul>
    );
}

function ComingOnes({game, coming}: {game: Game; coming: Coming[]}) {
    return (
        <ul class="coming-ones">
            {coming.map(one => (
                <li key={one.id}>
                    <Emblem game={game.title} name={one.id} share={one.share} />
                    <span>
                        <strong>{one.hidden ? 'A secret' : one.title}</strong>
                        <small>{one.hidden ? 'You will know when you have reached it.' : one.text}</small>
                    </span>
                    <small>{!one.hidden && measured(one)}</small>
                </li>
            ))}
        </ul>
    );
}

function Achievements({game}: {game: Game}) {
    const {reached, coming} = standing(game.id), all = reached.length + coming.length;
    return (
        <div>
            <section class={coming.length ? '' : 'complete'}>
                <h2 class="achieved">
                    <strong>{reached.length}</strong>
                    <span>
                        {coming.length ? `of ${all} achievements` : 'achievements, and none is left. Well played!'}
                    </span>
                </h2>
                <Progress share={reached.length / all} label="Achievements" />
                {reached.length > 0 && <ReachedOnes game={game} reached={reached} />}
            </section>
            {coming.length > 0 && (
                <section>
                    {reached.length > 0 && <h2>Still to come</h2>}
                    <ComingOnes game={game} coming={coming} />
                </section>
            )}
        </div>
    );
}

/// The saves that tell: where they are looked for, and what was found there.
function Sources({game}: {game: Game}) {
    const {sources, status, cloudMessage} = progress.value, series = seriesOf(game.id)!;
    const found = status[game.id], source = sources[game.id] && (found?.source ?? sources[game.id]);
    const choose = (reset: boolean) => () => invoke('choose_progress_source', {gameId: game.id, reset});
    return (
        <section class="settings">
            <h2>Where they come from</h2>
            <p class="soft">
                Tolvu looks at the game’s saves every few seconds, and never changes
                them: {joined(', ', ...series.saves)}.
            </p>
            <Row label="Save folder" hint={source ? path(source)
                : game.entry ? 'The game’s own folders' : 'Choose it to see what you have achieved.'}>
                <span class="buttons">
                    {source && <Button act={choose(true)}>Forget</Button>}
                    <Button icon="folder" kind={source || game.entry ? 'plain' : 'primary'} act={choose(false)}>
                        Choose…
                    </Button>
                </span>
            </Row>
            {found && (
                <Row label="Saves" hint={`${found.message} Looked ${ago(found.checkedAt)}.`}>
                    <Button icon="refresh" act={() => invoke('check_game_progress')}>Look now</Button>
                </Row>
            )}
            {series.note && !source && <small>{series.note}</small>}
            {cloudMessage && <small>{cloudMessage}</small>}
        </section>
    );
}

export const hasProgress = ({game}: {game: Game}) => !!seriesOf(game.id) || hasSaves(game) || hasSaveFiles(game);

export function GameProgress({game}: {game: Game}) {
    return (
        <>
            {seriesOf(game.id) && (
                <div class="columns">
                    <Achievements game={game} />
                    <Sources game={game} />
                </div>
            )}
            {hasSaves(game) && <GameSaves />}
            {hasSaveFiles(game) && <SaveFiles game={game} />}
        </>
    );
}
