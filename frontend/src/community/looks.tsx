import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import type {Refusal} from '../core/api';
import {watch} from '../core/watch';
import {explained} from '../library/advice';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';

/// Looks now and every so many seconds while the page shows, and anew for something else. It answers why the last look
/// brought nothing.
export function useLooks(seconds: number, look: () => Promise<unknown>, about: unknown[]) {
    const refusal = useSignal<Refusal | null>(null);
    const lookAgain = async (isWanted = () => true) => {
        const refused = await look().then(() => null, explained);
        if (isWanted()) refusal.value = refused;
    };
    useEffect(() => {
        let isHere = true;
        refusal.value = null;
        const end = watch(seconds, () => lookAgain(() => isHere));
        return () => {
            isHere = false;
            end();
        };
    }, about);
    return {refusal: refusal.value, look: () => lookAgain()};
}

interface Props {
    refusal: Refusal;
    look: () => Promise<unknown>;
    /// For a page that has nothing else to show.
    title?: string;
}

/// The core's sentence, and what the player can do.
export function Refused({refusal: {message, remedy}, look, title}: Props) {
    const told = (
        <>
            <p role="alert">{message}</p>
            <div class="buttons">
                {remedy && <Button act={remedy.act}>{remedy.label}</Button>}
                <Button act={look}>Try again</Button>
            </div>
        </>
    );
    return title ? <Empty title={title}>{told}</Empty> : <div class="refused">{told}</div>;
}
