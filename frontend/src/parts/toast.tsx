import {signal, useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {Button} from './button';
import {isAsking} from './dialog';
import './toast.css';

/// What a message offers besides reading it: a way back, or a way there.
interface Offer {
    word: string;
    act: () => unknown;
}

interface Told {
    text: string;
    offer?: Offer;
}

export const told = signal<Told[]>([]);
const most = 4;

const dismiss = (one: Told) => void (told.value = told.value.filter(other => other !== one));

/// Says briefly what was done or has happened. Messages stand above each other and go by themselves, but never from
/// under the pointer, and no offer while a dialog keeps it from being clicked; the same one is not shown twice. What is
/// answered takes it away earlier.
export function tell(text: string, offer?: Offer): () => void {
    const one = {text, offer};
    told.value = [...told.value.filter(other => other.text !== text), one].slice(-most);
    return () => dismiss(one);
}

function Message({one}: {one: Told}) {
    const {text, offer} = one, isHeld = useSignal(false), stays = isHeld.value || !!offer && isAsking.value;
    useEffect(() => {
        if (stays) return;
        const ends = setTimeout(() => dismiss(one), Math.max(offer ? 10_000 : 6_000, text.length * 60));
        return () => clearTimeout(ends);
    }, [one, stays]);
    const hold = () => void (isHeld.value = true), letGo = () => void (isHeld.value = false);
    const take = async () => {
        await offer!.act();
        dismiss(one);
    };
    return (
        <div onPointerEnter={hold} onPointerLeave={letGo} onFocusIn={hold} onFocusOut={letGo}>
            <span>{text}</span>
            {offer && <Button act={take}>{offer.word}</Button>}
            <Button kind="quiet" icon="close" aria-label="Dismiss" onClick={() => dismiss(one)} />
        </div>
    );
}

export function Toasts() {
    return (
        <div class="toasts" role="log" aria-label="Messages">
            {told.value.map(one => <Message key={one.text} one={one} />)}
        </div>
    );
}
