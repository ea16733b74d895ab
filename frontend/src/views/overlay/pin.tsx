import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {listen} from '../../core/api';
import {arrange, findNote, look, pin, unpin} from '../../library/pinned-note';
import {Button} from '../../parts/button';
import {Select, Slider} from '../../parts/controls';
import './pin.css';

const timers = [
    ['', 'No timer'], ['0', 'Counts up'], ['5', '5 minutes'], ['10', '10 minutes'], ['20', '20 minutes'],
    ['30', '30 minutes'], ['60', '1 hour'],
] as const;
type Minutes = typeof timers[number][0];

const started = (minutes: Minutes) => (minutes ? {start: Date.now(), minutes: Number(minutes)} : null);

/// Pins the notes above the game. There the player sees at once how they look, and can move them.
export function OverlayPin({gameId, text}: {gameId: string; text: string}) {
    const isArranging = useSignal(false), now = look.value;
    useEffect(() => void findNote(gameId), [gameId]);
    useEffect(() => listen('tolvu-pin-mode', on => void (isArranging.value = on)), []);
    useEffect(() => () => void (isArranging.peek() && arrange(false)), []);
    if (!now) {
        const start = () => pin(text, {gameId, timer: null, opacity: 80}).then(() => arrange(true));
        return (
            <div class="buttons">
                <Button icon="pin" disabled={!text.trim()} act={start}>Pin above the game</Button>
            </div>
        );
    }
    const minutes = (now.timer ? String(now.timer.minutes) : '') as Minutes;
    const time = (next: Minutes) => pin(text, {...now, timer: started(next)});
    const fade = (opacity: number) => pin(text, {...now, opacity});
    return (
        <div class="buttons pin-controls">
            <Button act={() => arrange(!isArranging.value)}>{isArranging.value ? 'Done' : 'Move it'}</Button>
            <Button icon="pin" act={unpin}>Unpin</Button>
            <Select label="Timer" value={minutes} options={timers} change={time} />
            {minutes && (
                <Button kind="quiet" icon="refresh" aria-label="Start the timer again" act={() => time(minutes)} />
            )}
            <label>
                Opacity
                <Slider min={35} max={100} value={now.opacity} change={fade}
                    pass={to => void fade(to).catch(() => {})} />
            </label>
        </div>
    );
}
