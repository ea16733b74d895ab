/// As much of a page as the code of its parts wants to find when it is loaded. Imported before them.
import {localStorage} from './local-storage';

Object.assign(globalThis, {
    window: {}, location: {hash: ''}, addEventListener() {}, localStorage,
    document: {hidden: false, addEventListener() {}, documentElement: {classList: new Set()}},
});
Object.defineProperty(globalThis, 'navigator', {value: {locks: {request: async () => {}}}});
