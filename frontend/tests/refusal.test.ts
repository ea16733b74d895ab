import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';

/// As much of a window as modules ask for while they load, and one page with a main button.
let buttonTop = 200;
const button = {isConnected: true, getBoundingClientRect: () => ({top: buttonTop})};
const main = {querySelector: () => button, getBoundingClientRect: () => ({top: 44})};
const window = Object.assign(new EventTarget(), {
    location: {hash: '#/game/enigma'}, innerWidth: 900, innerHeight: 640,
    document: {documentElement: {classList: new Set()}, querySelector: () => main, querySelectorAll: () => []},
    DOMRect: class {
        right: number;
        bottom: number;
        constructor(readonly left: number, readonly top: number, readonly width: number, readonly height: number) {
            this.right = left + width;
            this.bottom = top + height;
        }
    },
});
Object.assign(globalThis, {window}, window, {addEventListener: window.addEventListener.bind(window)});

test('a refusal that comes when the player has gone on, or scrolled on, is a message that names the game', async () => {
    const {Refusal} = await import('../src/core/api');
    const {path} = await import('../src/core/route');
    const {attempt} = await import('../src/parts/refusal');
    const {told} = await import('../src/parts/toast');
    const {projects} = await import('../src/library/catalogue');
    await import('../src/library/games');
    projects.value = [{id: 'enigma', title: 'Enigma', category: 'Games', status: 'available'}];
    const pressed = {isConnected: false, closest: () => null} as unknown as Element;
    const refuse = (meanwhile: string) => attempt(pressed, async () => {
        path.value = meanwhile;
        throw Object.assign(new Refusal('The limit was reached.'), {gameId: 'enigma'});
    });
    await refuse('/game/enigma/notes');
    deepEqual(told.value, []);
    await refuse('/game/uzdoom');
    deepEqual(told.value.map(({text}) => text), ['Enigma: The limit was reached.']);
    told.value = [];
    buttonTop = -100;
    await refuse('/game/uzdoom');
    deepEqual(told.value.length, 1);
    told.value = [];
    const group = {isConnected: true, querySelector: () => button};     // with what took the place of the button
    Object.assign(pressed, {closest: (what: string) => (what === '[role=group]' ? group : null)});
    await refuse('/game/uzdoom');
    deepEqual(told.value, []);
    const {account} = await import('../src/core/state');
    account.value = {phase: 'signed-in', accountKey: 'robin'} as typeof account.value;
    await attempt(pressed, async () => {
        account.value = {phase: 'signed-out'} as typeof account.value;
        throw new Refusal('Sign in again.');
    });
    deepEqual(told.value, []);
});

test('a question that comes after a wait opens only where the player still is, and over no other dialog', async () => {
    const {path} = await import('../src/core/route');
    const {ask, closeDialog, prepareQuestion} = await import('../src/parts/dialog');
    const {told} = await import('../src/parts/toast');
    const opened: string[] = [];
    const afterWait = (question: string, meanwhile: () => void) => {
        const pose = prepareQuestion();
        meanwhile();
        pose(question, () => opened.push(question));
    };
    told.value = [];
    afterWait('Here?', () => {});
    afterWait('Elsewhere?', () => (path.value = '/'));
    afterWait('Over another?', () => ask('New collection', null));
    closeDialog();
    deepEqual([opened, told.value.map(({text}) => text)], [['Here?'], ['Elsewhere?', 'Over another?']]);
});

test('a dialog whose player makes room elsewhere is back with its page, after what was asked there', async () => {
    const {path} = await import('../src/core/route');
    const {ask, closeDialog, leaveForNow, numberOfShown} = await import('../src/parts/dialog');
    path.value = '/collections';
    ask('New collection', null);
    const first = numberOfShown.value;
    leaveForNow();
    path.value = '/storage';
    deepEqual(numberOfShown.value, 0);
    ask('Empty it?', null);
    path.value = '/collections';                              // a link from outside
    deepEqual(numberOfShown.value, first + 1);
    closeDialog();
    ask('Choose games', null);
    deepEqual(numberOfShown.value, first + 2);
    closeDialog();
    deepEqual(numberOfShown.value, first);
    closeDialog();
});

test('a question of the sign-in page is gone when somebody signs in, and a player’s own waits for him', async () => {
    const {account} = await import('../src/core/state');
    const {ask, closeDialog, numberOfShown} = await import('../src/parts/dialog');
    const become = (phase: string) => void (account.value = {phase, accountKey: 'robin'} as typeof account.value);
    become('signed-out');
    ask('Close Tolvu', null);
    become('signed-in');
    ask('New collection', null);
    const own = numberOfShown.value;
    become('signed-out');
    deepEqual(numberOfShown.value, 0);
    become('signed-in');
    deepEqual(numberOfShown.value, own);
    closeDialog();
});

test('no refusal offers the way to the page that is there already', async () => {
    const {Refusal} = await import('../src/core/api');
    const {path} = await import('../src/core/route');
    const {explained} = await import('../src/parts/advice');
    const ways = [['offline', '/settings'], ['recovery_full', '/marketplace/requests'], ['disk_full', '/storage']];
    for (const [code, to] of ways) {
        for (path.value of ['/', to]) {
            const {remedy} = await explained(new Refusal('No.', code));
            deepEqual(!remedy, path.value === to);
        }
    }
    path.value = '/';
    window.document.querySelector = () => null!;              // as in the overlay, which has no such pages
    const {remedy} = await explained(new Refusal('No.', 'disk_full'));
    window.document.querySelector = () => main;
    deepEqual(remedy, undefined);
});

test('what floats stands beside the row of its button where others lie above and below', async () => {
    const {placeBeside} = await import('../src/parts/place');
    const at = (left: number, top: number, width: number, height: number) =>
        ({getBoundingClientRect: () => new DOMRect(left, top, width, height), style: {left: '', top: ''}});
    const placed = (left: number, ...kinds: ((room: DOMRect) => number)[]) => {
        const shown = at(0, 0, 300, 50), pressed = at(left, 300, 80, 30), next = at(left + 90, 300, 60, 30);
        const row = {querySelectorAll: () => [pressed, next]};
        const button = {...pressed, closest: (what: string) => (what === '.buttons' ? row : null)};
        placeBeside(shown as unknown as HTMLElement, button as unknown as Element, ...kinds);
        return shown.style;
    };
    const belowRow = ({top}: DOMRect) => Number(top > 330);
    const outsideRow = (room: DOMRect) => Number(room.top < 270) + belowRow(room);
    deepEqual(placed(500), {left: '500px', top: '336px'});
    deepEqual(placed(500, outsideRow), {left: '194px', top: '290px'});
    deepEqual(placed(100, outsideRow), {left: '256px', top: '290px'});
    deepEqual(placed(100, () => 1, outsideRow), {left: '256px', top: '290px'});
    deepEqual(placed(500, room => 1 + belowRow(room)), {left: '500px', top: '244px'});
});

test('a page makes room below its head for what finds none, where the window is high enough', async () => {
    const {placeBelow} = await import('../src/parts/place');
    const place = (left: number, bottom: number) => {
        const shown = {offsetWidth: 300, offsetHeight: 120, style: {left: '', top: ''}};
        const pressed = {getBoundingClientRect: () => ({left})} as Element;
        const head = {getBoundingClientRect: () => ({bottom}), style: {marginBottom: ''}};
        const end = placeBelow(shown as HTMLElement, pressed, head as unknown as HTMLElement);
        const {marginBottom} = head.style;
        end?.();
        return [shown.style.left, shown.style.top, marginBottom, head.style.marginBottom];
    };
    deepEqual(place(350, 300), ['350px', '312px', '132px', '']);
    deepEqual(place(800, 300), ['588px', '312px', '132px', '']);
    deepEqual(place(350, 520), ['', '', '', '']);
});
