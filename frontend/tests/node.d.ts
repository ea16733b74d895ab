// The little that the tests use of node, so that they need no package for it.
declare module 'node:test' {
    export function test(name: string, run: () => void | Promise<void>): void;
}
declare module 'node:assert/strict' {
    export function equal(actual: unknown, expected: unknown, message?: string): void;
    export function deepEqual(actual: unknown, expected: unknown, message?: string): void;
    export function rejects(promise: () => Promise<unknown>, error: object): Promise<void>;
    export function ok(value: unknown, message?: string): void;
}
declare module 'node:fs' {
    export function readdirSync(folder: string, options: {recursive: true}): string[];
    export function readFileSync(path: string, encoding: 'utf8'): string;
}
declare function setImmediate(act: () => void): void;
declare const process: {env: Record<string, string | undefined>};
