// What the player has written and not sent yet. It stays until it has arrived: through refusals, other pages, and a
// launcher that ends, also unasked.
import {computed, effect, signal} from '@preact/signals';
import * as memory from './memory';
import {player} from './state';

const names = {chat: 'Friends & Chat', community: 'the community'};
type Area = keyof typeof names;

const prefix = 'not sent: ';

/// For whichever window is about to end the launcher. Holds until the returned function is called, or its window is
/// gone.
function markUnsent(area: Area): () => void {
    let end = () => {};
    const ended = new Promise<void>(done => (end = done));
    void navigator.locks.request(prefix + area, {mode: 'shared'}, () => ended);
    return end;
}

/// Says so in a sentence; without anything unsent there is none.
export async function textsUnsent(): Promise<string> {
    const held = (await navigator.locks.query()).held ?? [];
    const areas = (Object.keys(names) as Area[]).filter(area => held.some(({name}) => name === prefix + area));
    return areas.length ? `What you wrote in ${areas.map(area => names[area]).join(' and in ')} is not sent yet.` : '';
}

/// What was written in an area, by its place there. Whoever signs in next sees nothing of it. `revive` reads what an
/// earlier window or version has kept.
export function keepUnsent<Text>(
    area: Area, waits: (text: Text) => boolean, revive = (_place: string, text: Text): Text | null => text,
) {
    const all = signal<Record<string, Text>>({}), stored = () => `${area} ${player.peek()} `;
    /// Where they wrote since the window opened. Of what has waited for longer nobody asks again.
    const latest = new Set<string>();
    const isUnsent = computed(() =>
        Object.entries(all.value).some(([place, text]) => latest.has(place) && waits(text)));
    effect(() => (isUnsent.value ? markUnsent(area) : undefined));

    const read = () => {
        const mine = player.peek() ? memory.namesFrom(stored()) : [];
        all.value = Object.fromEntries(mine.flatMap(name => {
            const place = name.slice(stored().length), kept = memory.readRecord<Text>(name);
            const text = kept && revive(place, kept);
            return text ? [[place, text]] : [];
        }));
    };
    effect(() => {
        void player.value;
        read();
    });
    addEventListener('storage', ({key}) => key?.startsWith(stored()) && read());          // another window wrote

    const put = (place: string, text: Text) => {
        latest.add(place);
        all.value = {...all.peek(), [place]: text};
        memory.write(stored() + place, JSON.stringify(text));
    };
    /// The window where it was written may be closed: from now on this one holds it as not sent.
    const takeOver = (place: string) => {
        latest.add(place);
        all.value = {...all.peek()};
    };
    const forget = (place: string) => {
        const {[place]: _, ...others} = all.peek();
        all.value = others;
        memory.forget(stored() + place);
    };
    return {all, put, takeOver, forget};
}
