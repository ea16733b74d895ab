/// Each part and view brings its own sheet; the build joins them.
declare module '*.css';
