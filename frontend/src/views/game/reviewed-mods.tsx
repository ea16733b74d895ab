import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import type {ModsAction, ModSubscription} from '../../core/records';
import {joined} from '../../core/words';
import {isInUse} from '../../library/game-work';
import type {Game} from '../../library/games';
import {
    comesAfterPlay, lookAtMods, modChanges, modsFor, modSubscriptions, reviewedMods, stopMod, type ReviewedMod,
} from '../../library/mods';
import {withTitles} from '../../library/workshop';
import {Button} from '../../parts/button';
import {Progress} from '../../parts/controls';
import {Menu} from '../../parts/menu';
import './workshop-packs.css';

const {changes, change} = modChanges(lookAtMods, withTitles);

/// Where it stands, in a sentence. What went wrong is told in the core's own.
function standing({subscribed, version, status, error}: ModSubscription, {id, entry}: Game) {
    const what = !!version && `Version ${version}.`;
    const cameBack = !subscribed && !!version && 'It came back with the game.';
    if (error) return joined(' ', what, cameBack, withTitles(error));
    if (status === 'unsubscribed-local-copy-kept') return 'Its file was changed on this PC and stays there.';
    if (!subscribed) return joined(' ', what, cameBack, cameBack && 'It leaves by itself.');
    const comes = !entry ? 'Comes with the game.' : comesAfterPlay(id) ? 'Comes when you have stopped playing.'
        : 'Comes by itself.';
    return joined(' ', what, !version && comes, status === 'restored' && 'Stays as it is until you update it.');
}

function ModRow({mod, game}: {mod: ReviewedMod; game: Game}) {
    const {id, title, author, text, needs} = mod, mine = modSubscriptions.value[id];
    const {what, canStop} = changes.value[id] ?? {};
    const isThere = mine?.subscribed && mine.version, isHeld = isInUse(game.id);
    const others = reviewedMods.value.filter(one => needs.includes(one.id)).map(one => one.title);
    const act = (what: string, action: ModsAction, canStop = false) => () =>
        change(id, {what, canStop}, () => invoke('source_mod_action', {modId: id, action}));
    const get = (what: string, action: ModsAction) => act(what, action, true);
    return (
        <li>
            <div>
                <strong>{title}</strong>
                <small>by {author}</small>
                <p class="soft">{text}</p>
                {others.length > 0 && <small>Brings {others.join(' and ')} along.</small>}
                <div class="pack-standing" role="status">
                    {what && <Progress label={what} />}
                    <small class={what || !mine ? '' : mine.error ? 'reason' : isThere ? 'good' : ''}>
                        {what ? `${what}…` : mine && standing(mine, game)}
                    </small>
                </div>
            </div>
            <span class="buttons" role="group" aria-label={title}>
                {canStop && (
                    <Button key="stop" icon="stop" aria-label={`Stop getting ${title}`} title="Stop"
                        act={() => stopMod(id)} />
                )}
                {!mine?.subscribed ? <Button icon="plus" act={get('Getting it', 'subscribe')}>Subscribe</Button> : (
                    <>
                        {mine.error && (
                            <Button act={get('Trying again', 'update')} disabled={isHeld}>Try again</Button>
                        )}
                        <Menu label={`More for ${title}`} icon="more">
                            <Button act={get('Looking for a newer version', 'update')} disabled={isHeld}>
                                Update now
                            </Button>
                            <Button act={get('Repairing', 'repair')} disabled={isHeld}>Repair its file</Button>
                            {mod.restores && (
                                <Button act={act('Restoring', 'rollback')} disabled={isHeld}>
                                    Restore its previous files
                                </Button>
                            )}
                            <Button act={act('Removing', 'unsubscribe')}>Unsubscribe</Button>
                        </Menu>
                    </>
                )}
            </span>
        </li>
    );
}

export function ReviewedMods({game}: {game: Game}) {
    const own = useAnswer(lookAtMods, [], 10);
    const mods = modsFor(game.id);
    return mods.length > 0 && (
        <section class="workshop-packs">
            <h2>Mods</h2>
            <p class="soft">Each comes with all that it needs, and stays up to date.</p>
            {own.refusal.value && <p role="alert" class="soft">{own.refusal}</p>}
            <ul>{mods.map(mod => <ModRow key={mod.id} mod={mod} game={game} />)}</ul>
        </section>
    );
}
