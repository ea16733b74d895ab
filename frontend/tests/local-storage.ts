/// What a page's own store does for its window, which also names its members.
export const localStorage = Object.defineProperties({} as Storage, {
    setItem: {writable: true, value(name: string, text: string) { this[name] = text; }},
    getItem: {value(name: string) { return this[name] ?? null; }},
    removeItem: {value(name: string) { delete this[name]; }},
});
