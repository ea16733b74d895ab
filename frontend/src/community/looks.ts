import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {watch} from '../core/watch';

/// Looks now and every so many seconds while the page shows, and anew for something else. It answers why the last look
/// brought nothing.
export function useLooks(seconds: number, look: () => Promise<unknown>, about: unknown[]) {
    const refusal = useSignal('');
    const lookAgain = async (isWanted = () => true) => {
        const refused = await look().then(() => '', ({message}: Error) => message);
        if (isWanted()) refusal.value = refused;
    };
    useEffect(() => {
        let isHere = true;
        refusal.value = '';
        const end = watch(seconds, () => lookAgain(() => isHere));
        return () => {
            isHere = false;
            end();
        };
    }, about);
    return {refusal, look: () => lookAgain()};
}
