// What the pages remember on this computer by themselves. They open and go on also where something lies there that
// cannot be read, or where there is no room for more.

/// What had no room. It lasts as long as the window.
const rest = new Map<string, string>();

export const read = (name: string) => rest.get(name) ?? localStorage.getItem(name);

export function readRecord<Value>(name: string): Value | null {
    try {
        return JSON.parse(read(name) ?? 'null');
    } catch {
        return null;
    }
}

export function write(name: string, text: string) {
    try {
        localStorage.setItem(name, text);
        rest.delete(name);
    } catch {
        rest.set(name, text);
    }
}

export function forget(name: string) {
    localStorage.removeItem(name);
    rest.delete(name);
}

export const namesFrom = (start: string) =>
    [...new Set([...Object.keys(localStorage), ...rest.keys()])].filter(name => name.startsWith(start));
