import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import './page';
import {typedTo} from '../src/parts/menu';

test('letters typed in a list count together, and one letter again and again goes through its texts', () => {
    const languages = ['Dansk', 'Deutsch', 'Česky', 'Chinese', 'Cymraeg', 'Urdu', 'New Norsk', 'Newer'];
    let time = 0;
    const cases: [keys: string, pause: number, at: number, found: string | undefined][] = [
        ['deu', 100, -1, 'Deutsch'], ['deu', 1500, -1, 'Urdu'], ['ddd', 100, -1, 'Dansk'], ['ccc', 100, 0, 'Cymraeg'],
        ['ces', 100, 3, 'Česky'], ['new n', 100, 7, 'New Norsk'], [' ', 100, 2, undefined], ['dx', 100, 0, undefined],
    ];
    for (const [keys, pause, begin, expected] of cases) {
        let at = begin, last = -1;
        time += 5000;
        for (const key of keys) {
            last = typedTo(key, time += pause, languages, at);
            if (last >= 0) at = last;
        }
        deepEqual([keys, languages[last]], [keys, expected]);
    }
});
