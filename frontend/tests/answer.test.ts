import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {signal} from '@preact/signals';
import {h, render} from 'preact';
import {act} from 'preact/test-utils';
import './page';
import {useAnswer} from '../src/core/answer';
import {keepLatest, withReason} from '../src/core/latest';

test('only the answer to what was asked last counts, and it is the question that holds by then', async () => {
    const asked: {chart: string; answer: (text: string) => void; refuse: (why: Error) => void}[] = [];
    let found!: ReturnType<typeof useAnswer<string>>;
    function Page({chart}: {chart: string}) {
        found = useAnswer(() => new Promise<string>((answer, refuse) => asked.push({chart, answer, refuse})), [chart]);
        return null;
    }
    const body = {childNodes: [], firstChild: null} as unknown as HTMLElement;
    const show = (chart: string) => act(() => render(h(Page, {chart}), body));
    const now = async () => {
        await new Promise(done => setTimeout(done));          // the answers have arrived
        return [found.answer.value, found.refusal.value, found.isAsking.value];
    };
    await show('week');
    const {look} = found;
    void look();                                              // as after a change
    asked[1].answer('taken off');
    asked[0].answer('still there');
    deepEqual(await now(), ['taken off', '', false]);

    void look();
    await show('month');
    asked[2].refuse(new Error('There is no chart of this week.'));
    deepEqual(await now(), ['taken off', '', true]);
    asked[3].refuse(new Error('No answer.'));
    deepEqual(await now(), ['taken off', 'No answer.', false]);
    void look();
    asked[4].answer('steady');
    deepEqual([asked[4].chart, ...await now()], ['month', 'steady', '', false]);

    void look();
    await act(() => render(null, body));
    asked[5].answer('after the page');
    deepEqual(await now(), ['steady', '', true]);
});

test('a change that comes while another is made goes by what holds after that one', async () => {
    let found!: ReturnType<typeof useAnswer<number>>, revision = 1;
    function Page() {
        found = useAnswer(async () => revision, []);
        return null;
    }
    const body = {childNodes: [], firstChild: null} as unknown as HTMLElement, went: number[] = [];
    await act(() => render(h(Page, {}), body));
    await new Promise(done => setTimeout(done));
    const change = async (now: number) => {
        went.push(now);
        if (now !== revision) throw new Error('It has changed.');
        ++revision;
    };
    await Promise.all([found.change(change), found.change(change)]);
    deepEqual([went, found.answer.value], [[1, 2], 3]);
    await act(() => render(null, body));
});

test('nor does it go by an earlier answer when another look overtakes the one after that change', async () => {
    let found!: ReturnType<typeof useAnswer<number>>;
    const asked: ((revision: number) => void)[] = [], went: number[] = [];
    function Page() {
        found = useAnswer(() => new Promise<number>(answer => asked.push(answer)), []);
        return null;
    }
    const body = {childNodes: [], firstChild: null} as unknown as HTMLElement;
    const settle = () => new Promise(done => setTimeout(done));
    await act(() => render(h(Page, {}), body));
    asked[0](1);
    await settle();
    const change = async (now: number) => void went.push(now);
    const both = Promise.all([found.change(change), found.change(change)]);
    await settle();
    void found.look();                                        // as every few seconds
    asked[1](2);
    await settle();
    asked[2](2);
    await settle();
    asked[3](3);
    await both;
    deepEqual(went, [1, 2]);
    await act(() => render(null, body));
});

test('where answers cross, neither an earlier one nor an earlier refusal takes the place of the latest', async () => {
    const asked: {answer: (text: string) => void; refuse: (why: Error) => void}[] = [];
    const known = signal(''), refusal = signal('');
    const look = withReason(refusal, keepLatest(known, () =>
        new Promise((answer, refuse) => asked.push({answer, refuse}))));
    const looks = [look(), look(), look()];
    asked[2].answer('now');
    await looks[2];
    asked[0].answer('before');
    asked[1].refuse(new Error('Library busy.'));
    await Promise.all(looks);
    deepEqual([known.value, refusal.value], ['now', '']);
});
