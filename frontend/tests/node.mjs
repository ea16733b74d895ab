// What Node.js does otherwise than a page. Read before each file of tests.
import {webcrypto} from 'node:crypto';
import {afterEach, beforeEach} from 'node:test';

globalThis.crypto ??= webcrypto;                              // since version 19 by itself

// A page's timers and channels go on until it is closed, which a test that fails does not come to. So none of them
// holds the process: only a test that runs does, and for a minute at most.
const {setTimeout, clearTimeout, setInterval, BroadcastChannel} = globalThis;
globalThis.setTimeout = (...given) => setTimeout(...given).unref();
globalThis.setInterval = (...given) => setInterval(...given).unref();
globalThis.BroadcastChannel = class extends BroadcastChannel {
    constructor(name) {
        super(name);
        this.unref();
    }
};
let running;
beforeEach(() => void (running = setTimeout(() => {}, 60_000)));
afterEach(() => clearTimeout(running));
