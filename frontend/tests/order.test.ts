import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {placeAgain} from '../src/core/order';

test('what is put back stands where it stood, however the list has changed since', () => {
    const then = ['a', 'b', 'c', 'd'];
    const cases: [string[], number][] = [
        [['a', 'b', 'd'], 2],
        [['d', 'b', 'a'], 2],
        [['x', 'a', 'd'], 2],
        [['x', 'd'], 0],
        [[], 0],
    ];
    for (const [now, place] of cases) deepEqual([now, placeAgain('c', then, now)], [now, place]);
});
