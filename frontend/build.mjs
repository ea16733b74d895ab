// Builds the pages:  node build.mjs OUTDIR
// Runs their tests:  node build.mjs --tests
import {spawnSync} from 'node:child_process';
import {cp, mkdir, mkdtemp, readdir, rm, writeFile} from 'node:fs/promises';
import {tmpdir} from 'node:os';
import {basename, join, resolve} from 'node:path';
import {fileURLToPath} from 'node:url';
import {build} from 'esbuild';
import {achievementsForPages} from '../tools/achievements.mjs';
import {modsForPages} from '../tools/mods.mjs';
import {projectsForPages} from '../tools/projects.mjs';

export const root = fileURLToPath(new URL('.', import.meta.url));

/// The pages that the program opens, each in a window of its own.
const pages = {
    'index': 'Tolvu Rarozuv',
    'tray-menu': 'Tolvu Rarozuv menu',
    'overlay': 'Tolvu Rarozuv overlay',
    'friends-chat': 'Friends & Chat',
    'pin': 'Pinned panel',
};

/// What every page is written in. Without them at hand its first text is measured in fonts that the system has to find.
/// They are not packed as for the web, since unpacking them would take longer than all else in the first picture.
const fonts = ['Onest-Latin.ttf', 'Archivo-Latin.ttf'];

const address = file => `/assets/${basename(file)}`;

/// A script that imports others is a module. They are fetched at once, those that it reads later behind it.
function scriptTags(script, imports) {
    const fetched = when => imports.filter(({kind}) => kind === when)
        .map(({path}) => `<link rel="modulepreload" href="${address(path)}">`);
    const own = `<script ${imports.length ? 'type="module"' : 'defer'} src="${address(script)}"></script>`;
    return [...fetched('import-statement'), own, ...fetched('dynamic-import')].join('\n');
}

const page = (name, title, scripts, styles) => `<!doctype html>
<html lang="en" data-page="${name}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title.replace('&', '&amp;')}</title>
<link rel="icon" href="/icon.svg">
${fonts.map(font => `<link rel="preload" as="font" type="font/ttf" crossorigin href="/fonts/${font}">`).join('\n')}
${styles.map(style => `<link rel="stylesheet" href="${style}">`).join('\n')}
${scripts}
</head>
<body></body>
</html>
`;

const source = name => `src/pages/${name}.tsx`;

const bundle = out => ({
    absWorkingDir: root,
    outdir: join(out, 'assets'),
    entryNames: '[name]-[hash]',
    chunkNames: '[name]-[hash]',
    external: ['/fonts/*'],
    bundle: true,
    minify: true,
    target: 'safari16',
    metafile: true,
    logLevel: 'warning',
});

/// How esbuild bundles the pages into a folder. The main window reads most of its script behind the first picture, each
/// other page has one script.
export const bundles = out => {
    const [main, ...others] = Object.keys(pages).map(source);
    return [
        {...bundle(out), entryPoints: [main], format: 'esm', splitting: true},
        {...bundle(out), entryPoints: [...others, 'src/style.css'], format: 'iife'},
    ];
};

/// Writes what the bundles need around them: the pages themselves, fonts and drawings.
export async function finish(out, metafiles) {
    const outputs = metafiles.flatMap(metafile => Object.entries(metafile.outputs));
    const entry = name => outputs.find(([, {entryPoint}]) => entryPoint === name);
    const [style] = entry('src/style.css');
    for (const [name, title] of Object.entries(pages)) {
        const [script, {cssBundle, imports}] = entry(source(name));
        const styles = [style, cssBundle].filter(Boolean).map(address);
        await writeFile(join(out, `${name}.html`), page(name, title, scriptTags(script, imports), styles));
    }
    // A script that is read later has its styles in the page's own sheet, and once more in one that nobody loads.
    const later = outputs.filter(([, {entryPoint, cssBundle}]) => cssBundle && !entryPoint.startsWith('src/pages/'));
    for (const [, {cssBundle}] of later) await rm(join(out, 'assets', basename(cssBundle)), {force: true});
    await cp(join(root, 'static'), out, {recursive: true});
    await mkdir(join(out, 'data'), {recursive: true});
    const documents = process.env.DOCUMENTS ?? join(root, '../build/data');
    const data = {
        projects: await projectsForPages(documents), achievements: await achievementsForPages(documents),
        mods: await modsForPages(documents),
    };
    for (const [name, content] of Object.entries(data))
        await writeFile(join(out, `data/${name}.json`), JSON.stringify(content));
}

async function runTests() {
    const out = await mkdtemp(join(tmpdir(), 'page-tests-'));
    const names = (await readdir(join(root, 'tests'))).filter(name => name.endsWith('.test.ts'));
    await build({
        absWorkingDir: root,
        entryPoints: names.map(name => `tests/${name}`),
        outdir: out,
        outExtension: {'.js': '.mjs'},
        bundle: true,
        format: 'esm',
        platform: 'node',
        sourcemap: 'inline',
        logLevel: 'warning',
        inject: ['tests/node.mjs'],
    });
    const files = names.map(name => join(out, name.replace('.ts', '.mjs')));
    const {status} = spawnSync(process.execPath, ['--enable-source-maps', '--test', ...files],
        {cwd: root, stdio: 'inherit'});
    await rm(out, {recursive: true});
    process.exitCode = status ?? 1;
}

if (process.argv[1] === join(root, 'build.mjs')) {
    const [out] = process.argv.slice(2);
    if (out === '--tests') {
        await runTests();
    } else if (out) {
        const folder = resolve(process.env.INIT_CWD ?? '.', out);
        await mkdir(folder, {recursive: true});
        await rm(join(folder, 'assets'), {recursive: true, force: true});
        const built = await Promise.all(bundles(folder).map(build));
        await finish(folder, built.map(({metafile}) => metafile));
    } else {
        console.error('Usage: npm run build -- OUTDIR');
        process.exitCode = 2;
    }
}
