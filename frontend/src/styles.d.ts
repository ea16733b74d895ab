/// Each part and view brings its own sheet; the build joins them in the order of the imports.
declare module '*.css';
