/// As much of a page as the code of its parts wants to find when it is loaded. Imported before them.
Object.assign(globalThis, {
    window: {}, location: {hash: ''}, addEventListener() {}, document: {documentElement: {classList: new Set()}},
});
