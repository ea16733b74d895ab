import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import {signal} from '@preact/signals';
import {h, render} from 'preact';
import {Element, window} from './elements';
import {soon} from './soon';

test('what is typed is saved when the player pauses; what cannot be is told, and waits for another try', async () => {
    const {Text} = await import('../src/parts/typed-fields');
    const {told} = await import('../src/parts/toast');
    const {saveAllTyped} = await import('../src/parts/typed');
    const body = new Element('body'), asked: string[] = [];
    let isFull = false;
    const change = async (text: string) => {
        asked.push(text);
        if (text.startsWith('"')) throw new Error('Close the quotation marks.');
        if (isFull) throw new Error('Could not flush local data.');
    };
    const open = () => {
        render(h(Text, {value: '', label: 'Notes', change}), body as unknown as HTMLElement);
        return body.firstChild!.firstChild!;
    };
    const field = open();
    const type = async (text: string, pause: number) => {
        field.value = text;
        field.dispatchEvent(new Event('input'));
        await new Promise(done => setTimeout(done, pause));
    };
    await type('boss needs', 100);
    await type('boss needs ice', 1100);
    deepEqual(asked, ['boss needs ice']);
    await type('"ice', 1100);
    deepEqual([asked.length, told.value.length, field.value], [2, 0, '"ice']);
    field.isConnected = false;                                // then its refusal is a message
    field.dispatchEvent(new Event('blur'));
    await new Promise(done => setTimeout(done));
    deepEqual(told.value.map(({text}) => text), ['Close the quotation marks.']);

    isFull = true;
    await type('ice wand', 0);
    render(null, body as unknown as HTMLElement);             // to another page
    await new Promise(done => setTimeout(done));
    deepEqual([told.value.length, await saveAllTyped(), open().value], [2, true, 'ice wand']);
    isFull = false;
    deepEqual([await saveAllTyped(), asked.at(-1)], [false, 'ice wand']);
});

test('what one player could not save is neither shown to another nor saved for them', async () => {
    const {Text} = await import('../src/parts/typed-fields');
    const {account} = await import('../src/core/state');
    const {saveAllTyped} = await import('../src/parts/typed');
    const body = new Element('body') as unknown as HTMLElement, saved: unknown[] = [];
    let isFull = true;
    const change = async (text: string) => {
        if (isFull) throw new Error('Could not flush local data.');
        saved.push([account.value!.accountKey, text]);
    };
    /// Signs in, looks at the field, types there and leaves.
    const visit = async (accountKey: string, text?: string) => {
        account.value = {phase: 'signed-in', accountKey} as typeof account.value;
        render(h(Text, {value: '', label: 'Diary', change}), body);
        const field = body.firstChild!.firstChild as unknown as Element, found = field.value;
        if (text) {
            field.value = text;
            field.dispatchEvent(new Event('input'));
        }
        render(null, body);
        await new Promise(done => setTimeout(done));
        return found;
    };
    await visit('robin', 'my secret');
    isFull = false;
    deepEqual([await visit('kim'), await saveAllTyped(), saved], ['', true, []]);
    deepEqual([await visit('robin'), saved], ['my secret', [['robin', 'my secret']]]);
    account.value = null;
});

test('after a refusal a control shows what the page has learnt meanwhile', async () => {
    const {Switch} = await import('../src/parts/controls');
    const body = new Element('body'), isOn = signal(true);
    const change = async () => {
        isOn.value = false;
        throw new Error('The file changed.');
    };
    const Page = () => h(Switch, {isOn: isOn.value, change});
    render(h(Page, {}), body as unknown as HTMLElement);
    const control = body.firstChild!;
    for (const wanted of [false, true]) {
        control.checked = wanted;
        control.dispatchEvent(new Event('change'));
        await new Promise(done => setTimeout(done, 50));
        deepEqual(control.checked, false);
    }
});

test('a time is read as players type it, and anything else leaves the one that holds', async () => {
    const {Time} = await import('../src/parts/typed-fields');
    const body = new Element('body'), asked: number[] = [], held = signal(1380);
    const change = async (minutes: number) => void asked.push(held.value = minutes);
    const Page = () => h(Time, {value: held.value, label: 'From', change});
    render(h(Page, {}), body as unknown as HTMLElement);
    const field = body.firstChild!;
    const type = async (text: string) => {
        field.value = text;
        field.dispatchEvent(new Event('input'));
        field.dispatchEvent(new Event('blur'));
        await new Promise(done => setTimeout(done, 5));
        return field.value;
    };
    const cases: [texts: string[], shown: string, asked?: number][] = [
        [['5:30', '0530', '530', '05.30'], '05:30', 330], [['7', '07'], '07:00', 420], [['22'], '22:00', 1320],
        [['', '24:00', '5:60', '5:3', 'noon'], '22:00'],
    ];
    for (const [texts, ...expected] of cases)
        for (const text of texts) deepEqual([await type(text), asked.pop()], [expected[0], expected[1]], text);
});

test('what the page learns meanwhile takes nothing from under the player’s hands', async () => {
    const {Percentage, Switch} = await import('../src/parts/controls');
    const {Time} = await import('../src/parts/typed-fields');
    const body = new Element('body'), news = signal(0), minutes = signal(360), share = signal(50), isOn = signal(false);
    let answer = () => {};
    const answered = new Promise<void>(done => (answer = done));
    const later = <Value>(kept: {value: Value}) => async (value: Value) => {
        await answered;
        kept.value = value;
    };
    const Page = () => h('div', {'data-news': news.value},
        h(Time, {label: 'Until', value: minutes.value, change: later(minutes)}),
        h(Percentage, {label: 'Sharpness', value: share.value, change: later(share)}),
        h(Switch, {isOn: isOn.value, change: later(isOn)}));
    render(h(Page, {}), body as unknown as HTMLElement);
    const [time, {childNodes: {[1]: slider}}, flip] = body.firstChild!.childNodes;
    const act = async (field: Element, name: string, change = {}) => {
        Object.assign(field, change).dispatchEvent(new Event(name));
        ++news.value;
        await new Promise(done => setTimeout(done, 5));
    };
    for (const value of ['0', '07', '07:', '07:1', '07:15']) {
        await act(time, 'input', {value});
        deepEqual(time.value, value);
    }
    await act(time, 'blur');
    for (const name of ['input', 'change']) {
        await act(slider, name, {value: '80', valueAsNumber: 80});
        deepEqual(String(slider.value), '80');
    }
    await act(flip, 'change', {checked: true});
    deepEqual([flip.checked, isOn.value], [true, false]);
    answer();
    await soon(() => isOn.value && minutes.value === 435 && share.value === 80);
    deepEqual([time.value, minutes.value, slider.value, share.value, isOn.value], ['07:15', 435, 80, 80, true]);
    render(null, body as unknown as HTMLElement);
});

test('a field that is changed back while it is saved keeps the player’s last word, also when he left the page between', async () => {
    const {Time} = await import('../src/parts/typed-fields');
    const body = new Element('body'), minutes = signal(1350), asked: number[] = [], kept: number[] = [];
    const change = async (to: number) => {
        asked.push(to);
        await new Promise(done => setTimeout(done, 20));
        kept.push(minutes.value = to);
    };
    const Page = () => h(Time, {label: 'Slow', value: minutes.value, change});
    for (const isLeft of [false, true]) {
        render(h(Page, {}), body as unknown as HTMLElement);
        for (const text of ['23:00', '22:30']) {
            const field = body.firstChild!;
            field.value = text;
            field.dispatchEvent(new Event('input'));
            field.dispatchEvent(new Event('blur'));
            if (!isLeft) continue;
            render(null, body as unknown as HTMLElement);
            render(h(Page, {}), body as unknown as HTMLElement);
        }
        await soon(() => kept.length === 2);
        deepEqual([asked.splice(0), kept.splice(0).at(-1), body.firstChild!.value], [[1380, 1350], 1350, '22:30']);
        render(null, body as unknown as HTMLElement);
    }
});

test('who leaves while a slow disk takes what was typed is not told that it could not be saved', async () => {
    const {Text} = await import('../src/parts/typed-fields');
    const {changeRecord} = await import('../src/core/state');
    const {textsLost} = await import('../src/session/quit');
    const fetch = async () => Response.json({preferences: {}, running: [], downloads: [], releases: null});
    Object.assign(globalThis, {fetch});
    Object.defineProperty(globalThis, 'navigator', {value: {locks: {query: async () => ({})}}});
    const body = new Element('body'), change = () => changeRecord(() => new Promise(done => setTimeout(done, 2200)));
    render(h(Text, {value: '', label: 'Late', change}), body as unknown as HTMLElement);
    const field = body.firstChild!.firstChild!;
    field.value = 'ice wand';
    field.dispatchEvent(new Event('input'));
    field.dispatchEvent(new Event('blur'));
    deepEqual(await textsLost(), '');
    render(null, body as unknown as HTMLElement);
});

test('a slider that was moved away and back shows what holds later', async () => {
    const {Slider} = await import('../src/parts/controls');
    const body = new Element('body'), share = signal(50);
    const Page = () => h(Slider, {value: share.value, change: async () => {}});
    render(h(Page, {}), body as unknown as HTMLElement);
    const slider = body.firstChild!;
    for (const value of [60, 50])
        Object.assign(slider, {value, valueAsNumber: value}).dispatchEvent(new Event('input'));
    share.value = 70;
    await soon(() => Number(slider.value) === 70);
    deepEqual(slider.value, 70);
    render(null, body as unknown as HTMLElement);
});

test('old messages are no news, and neither are they after the service was away', async () => {
    const {FriendsButton} = await import('../src/frame/friends-button');
    const {refresh} = await import('../src/core/state');
    const {told} = await import('../src/parts/toast');
    const snapshot = {
        notifications: {enabled: {}, messageAlerts: true}, preferences: {}, running: [], downloads: [], releases: null,
    };
    let unread: number | null = null, looks = 0;
    const fetch = async (address: string) => {
        if (address.endsWith('snapshot')) return Response.json(snapshot);
        ++looks;
        return unread === null ? Response.json('The service is away.', {status: 400}) : Response.json({unread});
    };
    Object.assign(globalThis, {fetch});
    await refresh();
    told.value = [];
    const body = new Element('body') as unknown as HTMLElement;
    render(h(FriendsButton, {}), body);
    for (const [now, news] of [[null, 0], [2, 0], [null, 0], [2, 0], [3, 1]] as const) {
        unread = now;
        const before = looks;
        await soon(() => window.dispatchEvent(new Event('focus')) && looks > before);
        await new Promise(done => setTimeout(done, 20));
        deepEqual(told.value.length, news, `${now} unread`);
    }
    render(null, body);
});

test('Escape belongs to the search only while there is something to clear', async () => {
    const {SearchField} = await import('../src/parts/search-field');
    const looked: string[] = [];
    for (const text of ['boats', '']) {
        const body = new Element('body');
        const props = {label: 'Search', text, look: (next: string) => void looked.push(next), enter() {}};
        render(h(SearchField, props), body as unknown as HTMLElement);
        const field = body.firstChild!.childNodes.find(({localName}) => localName === 'input')!;
        Object.assign(field, {blur() {}});
        const press = Object.assign(new Event('keydown', {cancelable: true}), {key: 'Escape'});
        field.dispatchEvent(press);
        deepEqual([press.defaultPrevented, looked], [!!text, ['']]);
        render(null, body as unknown as HTMLElement);
    }
});

test('Escape takes a message away only when it has closed nothing else', async () => {
    Object.assign(document, {hasFocus: () => true});
    await import('../src/parts/toasts');
    const {tell, told} = await import('../src/parts/toast');
    told.value = [];
    tell('The address is copied.');
    const press = (hasClosed: boolean) => {
        const event = Object.assign(new Event('keydown', {cancelable: true}), {key: 'Escape'});
        if (hasClosed) event.preventDefault();
        window.dispatchEvent(event);
        return told.value.length;
    };
    deepEqual([press(true), press(false)], [1, 0]);
});

test('a click that was meant for what lay under a message takes no offer', async () => {
    Object.assign(Element.prototype, {showPopover() {}, hidePopover() {}});
    Object.assign(document, {activeElement: new Element('main')});
    Object.assign(globalThis, {fetch: () => new Promise(() => {})});
    const {Toasts} = await import('../src/parts/toasts');
    const {tell, told} = await import('../src/parts/toast');
    const {isFilled} = await import('../src/parts/dialog');
    const body = new Element('body'), {now} = performance, pause = () => new Promise(done => setTimeout(done));
    let later = 0, taken = 0;
    performance.now = () => now.call(performance) + later;
    const offer = () => tell('Boats is still open.', {word: 'End it', act: () => void ++taken});
    const click = async (after: number, detail = 1) => {
        const before = taken;
        later += after;
        await pause();
        const button = body.firstChild!.childNodes.at(-1)!.childNodes[1];
        const event = Object.assign(new Event('click'), {detail});
        button.dispatchEvent(Object.defineProperty(event, 'currentTarget', {value: button}));
        await pause();
        return taken > before;
    };
    told.value = [];
    render(h(Toasts, {}), body as unknown as HTMLElement);
    offer();
    deepEqual([await click(100), await click(0, 0)], [false, true]);
    offer();
    later += 1000;
    offer();                                                  // it stays where it is
    deepEqual(await click(0), true);
    const takeBack = tell('The address is copied.');
    offer();
    later += 1000;
    takeBack();
    deepEqual([await click(400), await click(200, 2), await click(200, 3)], [false, false, true]);
    offer();
    isFilled.value = true;
    later += 1000;
    isFilled.value = false;
    deepEqual([await click(100), await click(500)], [false, true]);
    performance.now = now;
    render(null, body as unknown as HTMLElement);
});

test('an answer that was asked for before the player changed something does not take that back', async () => {
    const {OverlayPicture} = await import('../src/views/overlay/picture');
    const answers: (() => void)[] = [];
    let isOn = false;
    const fetch = (address: string) => new Promise<Response>(done => {
        if (address.endsWith('toggle')) isOn = true;
        else if (!address.endsWith('upscaler_status')) return;
        const upscaler = {hardware: {wgcD3d11Supported: true}, active: {sharpness: 1}};
        const now = {attachedToCurrent: isOn, upscaler, profile: {neuralPreset: 'off'}};
        answers.push(() => done(Response.json(now)));
    });
    const answer = async () => {
        await soon(() => answers.length > 0);
        answers.shift()!();
        await new Promise(done => setTimeout(done, 20));
    };
    Object.assign(globalThis, {fetch});
    const body = new Element('body');
    const find = (from: Element): Element | undefined => (from.localName === 'input' ? from
        : from.childNodes.map(find).find(Boolean));
    render(h(OverlayPicture, {}), body as unknown as HTMLElement);
    await answer();
    await soon(() => window.dispatchEvent(new Event('focus')) && answers.length > 0);
    const early = answers.shift()!;
    Object.assign(find(body)!, {checked: true}).dispatchEvent(new Event('change'));
    await answer();
    early();
    await answer();                                           // how it stands then
    deepEqual(find(body)!.checked, true);
    render(null, body as unknown as HTMLElement);
});
