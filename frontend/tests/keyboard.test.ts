import {equal} from 'node:assert/strict';
import {test} from 'node:test';

/// As much of an element as the way through a page takes.
class Element {
    parentElement: Element | null = null;
    readonly children: Element[];
    constructor(...children: Element[]) {
        this.children = children;
        for (const child of children) child.parentElement = this;
    }
    get isConnected(): boolean {
        return this === document.body || !!this.parentElement?.isConnected;
    }
    matches = () => false;
    focus = () => void (document.activeElement = this);
    remove() {
        this.parentElement!.children.splice(this.parentElement!.children.indexOf(this), 1);
        this.parentElement = null;
    }
}

const main = new Element(), body = new Element(main);
const document = {
    body, activeElement: body, querySelector: () => main, documentElement: {classList: {contains: () => true}},
};
Object.assign(globalThis, {
    document, location: {hash: ''}, addEventListener() {}, requestAnimationFrame: (act: () => void) => setTimeout(act),
});

test('the place of a button is kept while its work takes it away, or until the next news does', async () => {
    const {placeOf} = await import('../src/core/keyboard');
    const stop = new Element(), row = new Element(stop), next = new Element(), list = new Element(row, next);
    main.children.push(list);
    list.parentElement = main;
    document.activeElement = body;                           // it was disabled for a while
    await placeOf(stop as never)();
    equal(document.activeElement, stop);
    setTimeout(() => {
        row.remove();
        document.activeElement = body;
    }, 20);
    await placeOf(stop as never)();
    equal(document.activeElement, next);
    const goOn = placeOf(new Element() as never);             // a message's "Undo", by Ctrl+Z
    next.remove();
    document.activeElement = body;
    await goOn();
    equal(document.activeElement, list);
});

test('whoever goes by the keyboard goes on beside what opened a dialog, or on the page that has come below it', async () => {
    const {placeOf, rememberOpener} = await import('../src/core/keyboard');
    for (const hasLeft of [false, true]) {
        const opener = new Element(), row = new Element(opener), list = new Element(row), button = new Element();
        const dialog = new Element(new Element(button));
        for (const [parent, child] of [[main, list], [body, dialog]]) {
            parent.children.push(child);
            child.parentElement = parent;
        }
        document.activeElement = opener;
        rememberOpener(dialog as never);
        if (hasLeft) list.remove();
        document.activeElement = button;
        const goOn = placeOf(button as never);
        dialog.remove();
        document.activeElement = body;
        await goOn();
        equal(document.activeElement, hasLeft ? main : row);
    }
});

test('a shortcut by a letter is found on a keyboard of any script, and a sign stays one wherever it is', async () => {
    const {latinKey} = await import('../src/core/keyboard');
    const keys = {
        KeyF: ['f', 'F', 'а', 'φ', 'כ', 'ب', 'ि'], KeyW: ['w', 'ц', '\'', ','], KeyZ: [';'], KeyQ: ['\'', '/'],
        Semicolon: ['m'], Escape: ['Escape'],
    };
    const read = Object.entries(keys).flatMap(([code, all]) => all.map(key => latinKey({key, code} as KeyboardEvent)));
    equal(read.join(' '), 'f F f f f f f w w w , ; \' / m Escape');
});
