// The note above the game. It is read at a glance: only while the player arranges it can it be clicked on.
import {computed, effect, signal} from '@preact/signals';
import {render} from 'preact';
import {invoke, listen} from '../core/api';
import {keepLatest} from '../core/latest';
import type {Panel} from '../core/records';
import {watch} from '../core/watch';
import {position} from '../core/words';
import '../parts/direction';
import {startDragging} from '../parts/drag-window';
import './pin.css';

const shown = signal<{panel: Panel; arranging: boolean} | null>(null);
const time = signal(Date.now());

const isArranging = computed(() => shown.value?.arranging ?? false);
const timer = computed(() => shown.value?.panel.timer);
const seconds = computed(() => {
    if (!timer.value) return null;
    const {start, minutes} = timer.value, passed = Math.floor((time.value - start) / 1000);
    return Math.max(0, minutes ? minutes * 60 - passed : passed);
});

const lookAtNote = keepLatest(shown, () => invoke('overlay_pin_snapshot').catch(() => null));

async function look() {
    await lookAtNote();
    time.value = Date.now();
}

const done = () => invoke('overlay_pin_arrange', {arranging: false});

function Clock() {
    const isOver = timer.value?.minutes && !seconds.value;
    return seconds.value !== null && <time class={isOver ? 'over' : ''}>{position(seconds.value)}</time>;
}

function Note() {
    if (!shown.value) return null;
    const {title, body} = shown.value.panel, arranging = isArranging.value;
    return (
        <main class={arranging ? 'arranging' : ''} onPointerDown={arranging ? startDragging : undefined}>
            <header>
                <h1 dir="auto">{title}</h1>
                <Clock />
                {arranging && <button type="button" class="button" onClick={done}>Done</button>}
            </header>
            <p>{body}</p>
        </main>
    );
}

listen('tolvu-pin-mode', look);
void look();                                                  // also while it is still hidden
watch(() => (isArranging.value ? .1 : 1), look);
effect(() => {
    if (!timer.value) return;
    const tick = setInterval(() => (time.value = Date.now()), 200);
    return () => clearInterval(tick);
});
render(<Note />, document.body);
