// A page in which parts can be drawn and pressed. Imported before them.

/// As much of an element as drawing a control takes.
export class Element extends EventTarget {
    childNodes: Element[] = [];
    parentNode: Element | null = null;
    isConnected = true;
    oninput = null;
    onchange = null;
    onblur = null;
    value = '';
    dir = '';
    checked = false;
    style = {setProperty() {}};
    #others: [string, EventListener][] = [];
    constructor(readonly localName: string, readonly data = '') {
        super();
    }
    /// In a page, those that capture hear an event before all others.
    addEventListener(type: string, listener: EventListener, captures = false) {
        super.addEventListener(type, listener);
        if (!captures) return void this.#others.push([type, listener]);
        for (const other of this.#others) {
            super.removeEventListener(...other);
            super.addEventListener(...other);
        }
    }
    get firstChild(): Element | null {
        return this.childNodes[0] ?? null;
    }
    get nextSibling(): Element | null {
        const all = this.parentNode!.childNodes;
        return all[all.indexOf(this) + 1] ?? null;
    }
    insertBefore(child: Element, next: Element | null) {
        const at = next ? this.childNodes.indexOf(next) : this.childNodes.length;
        this.childNodes.splice(at, 0, child);
        child.parentNode = this;
    }
    removeChild(child: Element) {
        this.childNodes.splice(this.childNodes.indexOf(child), 1);
    }
    remove() {
        this.parentNode?.removeChild(this);
    }
    setAttribute() {}
    removeAttribute() {}
    closest() {
        return null;
    }
}
export const window = Object.assign(new EventTarget(), {
    location: {hash: ''},
    document: {
        documentElement: {classList: new Set()}, querySelector: () => null,
        createElementNS: (_: string, name: string) => new Element(name),
        createTextNode: (text: string) => new Element('#text', text),
        addEventListener() {},
    },
});
Object.assign(globalThis, {window}, window, {addEventListener: window.addEventListener.bind(window)});
