import {equal} from 'node:assert/strict';
import {test} from 'node:test';
import {effect} from '@preact/signals';
import {ago, appointment, atTimeOfDay, joined, minutesInDay, startOfDayIn} from '../src/core/words';

test('what happened just now did not happen just now a minute later', () => {
    const real = {setInterval, now: Date.now}, began = new Date(2027, 0, 1, 12, 30).getTime();
    let pass = () => {}, shown = '';
    Object.assign(globalThis, {setInterval: (tick: () => void) => void (pass = tick)});
    Date.now = () => began;
    const stop = effect(() => void (shown = ago(began)));
    equal(shown, 'just now');
    Date.now = () => began + 60_000;
    pass();
    equal(shown, 'today, 12:30');
    stop();
    Object.assign(globalThis, {setInterval: real.setInterval});
    Date.now = real.now;
});

test('eight in the evening is that also on the days when clocks change, and a night later is the next day', () => {
    const {TZ} = process.env;
    for (const [zone, ...date] of [['Europe/Berlin', 2027, 2, 28], ['Europe/Berlin', 2027, 9, 31],
        ['Africa/Casablanca', 2027, 1, 7], ['America/Santiago', 2027, 8, 5]] as const) {
        process.env.TZ = zone;
        const eve = new Date(date[0], date[1], date[2] - 1, 23, 50).getTime(), day = startOfDayIn(1, eve);
        const evening = atTimeOfDay(day, 20 * 60);
        equal(`${new Date(day).getDate()}, ${appointment(evening).slice(-5)}`, `${date[2]}, 20:00`, zone);
        equal(minutesInDay(evening), 20 * 60, zone);
    }
    process.env.TZ = TZ ?? '';
    if (TZ === undefined) delete process.env.TZ;
});

test('a name that runs from right to left takes no number along', () => {
    equal(joined(' · ', 'Mira', '', '2 days ago'), 'Mira\u00a0· 2 days ago');
    const name = '\u05e0\u05e2\u05de\u05d4';
    equal(joined(' · ', name, '2 days ago'), `\u200e${name}\u200e\u00a0· 2 days ago`);
    equal(joined(' · ', name, false), name);
});
