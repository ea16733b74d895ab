/// As much of a page as the code of its parts wants to find when it is loaded. Imported before them.
import {localStorage} from './local-storage';

const hears = {addEventListener() {}};
Object.assign(globalThis, {
    ...hears, window: hears, location: {hash: ''}, localStorage,
    document: {...hears, hidden: false, documentElement: {classList: new Set()}, querySelector: () => ({})},
});
Object.defineProperty(globalThis, 'navigator', {value: {locks: {request: async () => {}}}});
