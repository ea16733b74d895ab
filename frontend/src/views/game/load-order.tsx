import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import type {OrderChange} from '../../core/records';
import {runningOf} from '../../core/state';
import {count, joined} from '../../core/words';
import {withAdvice} from '../../library/mods';
import {changes, gameWithPacks, installedPacks} from '../../library/workshop';
import {Button} from '../../parts/button';
import {MoveButtons} from '../../parts/move-buttons';
import './load-order.css';

/// Which pack shows where two replace the same textures. The game keeps the order itself, and takes new packs into it
/// when it starts.
export function LoadOrder() {
    const {answer, refusal, change} = useAnswer(() => invoke('workshop_load_order', {}),
        [installedPacks.value, changes.value, runningOf.value.has(gameWithPacks)], 10);
    if (!answer.value) {
        return refusal.value ? <section><h2>Order</h2><p class="soft">{withAdvice(refusal.value)}</p></section> : null;
    }
    const {packs, pending, needsGameSetup, canUndo} = answer.value;
    if (!packs.length && !pending && !needsGameSetup) return null;
    const order = (revision: string, change: OrderChange) =>
        invoke('workshop_load_order', {request: {revision, change}});
    const undo = () => change(({revision}) => order(revision, {operation: 'undo'}));
    const move = (listingId: string, to: number) => change(async ({revision, packs}) => {
        const at = packs.findIndex(pack => pack.listingId === listingId);
        if (at !== to) await order(revision, {operation: 'move', listingId, direction: to < at ? 'higher' : 'lower'});
    });
    return (
        <section class="load-order">
            <h2>
                Order
                {canUndo && <Button kind="quiet" act={undo}>Undo</Button>}
            </h2>
            {packs.length > 1 && <p class="soft">Where two change the same thing, the upper one shows.</p>}
            {packs.length > 0 && (
                <ol>
                    {packs.map(({listingId, title, version, enabled}, at) => (
                        <li key={listingId}>
                            <b>{at + 1}</b>
                            <span>
                                {title}
                                <small>{joined(' · ', version, !enabled && 'switched off in the game')}</small>
                            </span>
                            <MoveButtons title={title} at={at} last={packs.length - 1}
                                move={to => move(listingId, to)} />
                        </li>
                    ))}
                </ol>
            )}
            {needsGameSetup && <p class="soft">Start the game once, and your packs can be put in order here.</p>}
            {pending > 0 && (
                <p class="soft">{count(pending, 'pack joins', 'packs join')} the order when the game starts.</p>
            )}
        </section>
    );
}
