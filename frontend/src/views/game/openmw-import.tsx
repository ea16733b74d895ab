import {useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {placed} from '../../core/order';
import type {ImportPlan} from '../../core/records';
import {count, joined} from '../../core/words';
import {
    dropImport, finishImport, isOther, modProgress, modShare, modWork, planToChoose, stopModWork, titleOf,
} from '../../library/openmw';
import {Button} from '../../parts/button';
import {Progress, Tick} from '../../parts/controls';
import {ask, closeDialog, isCovered, thenClose} from '../../parts/dialog';
import {FileList} from '../../parts/file-list';
import {MoveButtons} from '../../parts/move-buttons';
import './openmw-import.css';

/// The components as the archive has them, but those that were taken before in the order that they had then.
function asTaken({components, taken = []}: ImportPlan) {
    const again = taken.map(taken => components.find(({id}) => id === taken)!).values();
    return components.map(one => (taken.includes(one.id) ? again.next().value! : one));
}

/// Which parts of an archive become the mod, and in which order. Closing without an import gives the archive up.
function Choose({plan}: {plan: ImportPlan}) {
    const {components, taken} = plan;
    const order = useSignal(asTaken(plan)), chosen = useSignal(new Set(taken ?? [components[0].id]));
    const isOver = useRef(false);
    useEffect(() => () => {
        planToChoose.value = null;
        if (isOver.current) return;
        if (modProgress.value) void stopModWork().catch(() => {});
        void dropImport(plan.token).catch(() => {});
    }, []);
    const choose = (id: string) => (isOn: boolean) => {
        const others = [...chosen.value].filter(one => one !== id);
        chosen.value = new Set(isOn ? [...others, id] : others);
    };
    const move = (at: number) => async (to: number) => void (order.value = placed(order.value[at], to, order.value));
    const take = thenClose(async () => {
        await finishImport(plan, order.value.map(({id}) => id).filter(id => chosen.value.has(id)));
        isOver.current = true;
    });
    return (
        <div class="import-plan">
            {isOther(plan) && (
                <p>
                    {titleOf(plan.modId!)} came from another archive before, or from other parts. What you import now
                    takes its place.
                </p>
            )}
            {plan.warnings.map(warning => <p key={warning} class="soft">{warning}</p>)}
            <ol>
                {order.value.map(({id, label, files, plugins}, at, {length}) => (
                    <li key={id}>
                        <Tick isOn={chosen.value.has(id)} change={choose(id)}>
                            {label}
                            <small>{joined(', ', count(files.length, 'file'), ...plugins)}</small>
                        </Tick>
                        {length > 1 && (
                            <span>
                                <MoveButtons title={label} at={at} last={length - 1} move={move(at)} />
                            </span>
                        )}
                        <FileList title="Its files" files={files} />
                    </li>
                ))}
            </ol>
            <footer>
                <span role="status">{modWork.value && <Progress label={modWork.value} share={modShare.value} />}</span>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" disabled={!chosen.value.size} act={take}>Import</Button>
            </footer>
        </div>
    );
}

/// Opens the choice whenever an archive offers one, once the player is done with any other dialog.
export function ImportChoice() {
    const isFree = !isCovered.value;
    useEffect(() => {
        const plan = planToChoose.peek();
        if (plan && isFree) ask(`What to take from ${plan.title}`, <Choose plan={plan} />);
    }, [planToChoose.value, isFree]);
    return null;
}
