import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {placeAgain, placed, withTaken} from '../src/core/order';

test('what is put back stands where it stood, however the list has changed since', () => {
    const then = ['a', 'b', 'c', 'd'];
    const cases: [string[], number][] = [
        [['a', 'b', 'd'], 2],
        [['d', 'b', 'a'], 2],
        [['x', 'a', 'd'], 2],
        [['x', 'd'], 0],
        [['c', 'a', 'b', 'd'], 2],
        [[], 0],
    ];
    for (const [now, place] of cases) deepEqual([now, placeAgain('c', then, now)], [now, place]);
});

test('what was taken out one after the other can be put back in any order', () => {
    const whole = ['a', 'b', 'c', 'd'];
    for (const taken of [['c', 'd'], ['d', 'c'], ['a', 'b', 'c', 'd'], ['d', 'a', 'c', 'b']]) {
        let known: string[] = [], now = whole;
        for (const one of taken) {
            known = withTaken(known, now);
            now = now.filter(other => other !== one);
        }
        for (const one of taken) now = placed(one, placeAgain(one, known, now), now);
        deepEqual(now, whole);
    }
});
