// Serves the pages to an ordinary browser, with a headless launcher behind them:
//
//   npm run dev [-- LAUNCHER]      LAUNCHER is ../build/launcher-headless
//
// A file dialog takes the next line that is typed here as its answer; an empty one cancels it.
import {spawn} from 'node:child_process';
import {rmSync} from 'node:fs';
import {mkdtemp, readFile} from 'node:fs/promises';
import {createServer} from 'node:http';
import {tmpdir} from 'node:os';
import {extname, join, normalize, resolve} from 'node:path';
import {createInterface} from 'node:readline';
import {context} from 'esbuild';
import {bundles, finish, root} from './build.mjs';

const port = Number(process.env.PORT ?? 1420);
const program = resolve(process.env.INIT_CWD ?? '.', process.argv[2] ?? join(root, '../build/launcher-headless'));
const built = await mkdtemp(join(tmpdir(), 'launcher-pages-'));
process.on('exit', () => rmSync(built, {recursive: true, force: true}));
for (const end of ['SIGINT', 'SIGTERM']) process.on(end, () => process.exit());

const types = {
    '.html': 'text/html; charset=utf-8', '.js': 'text/javascript', '.css': 'text/css', '.svg': 'image/svg+xml',
    '.json': 'application/json', '.ttf': 'font/ttf', '.webp': 'image/webp',
};

/// What the program itself sets before a page's scripts. Events arrive over a stream of their own.
const bridge = `<script>
{
    const windows = {'tray-menu': 'tolvu-tray-menu', overlay: 'game-overlay', pin: 'game-pin'};
    const page = document.documentElement.dataset.page;
    const event = (name, payload) => dispatchEvent(new CustomEvent('tolvu:' + name, {detail: payload}));
    const label = windows[page] ?? (page === 'index' ? 'main' : page);
    window.__tolvu = {key: label, window: label, media: '/media/' + label + '/', event};
    new EventSource('/events').onmessage = ({data}) => {
        const told = JSON.parse(data);
        if (told.changed) location.reload();
        else if (told.open) open(told.open);
        else if (!told.window || told.window === label) event(told.event, told.payload);
    };
}
</script>`;

const listeners = new Set();
const tell = what => listeners.forEach(to => to.write(`data: ${JSON.stringify(what)}\n\n`));

const core = spawn(program, {stdio: ['pipe', 'pipe', 'inherit']});
core.on('error', error => {
    console.error(`${program}: ${error.message}`);
    process.exit(1);
});
core.on('exit', code => process.exit(code ?? 1));

const waiting = new Map();
createInterface({input: core.stdout}).on('line', line => {
    const answer = JSON.parse(line);
    if ('event' in answer) return tell(answer);
    waiting.get(answer.id)?.(answer);
    waiting.delete(answer.id);
});

createInterface({input: process.stdin}).on('line', path => {
    core.stdin.write(JSON.stringify({dialog: path || null}) + '\n');
});

let asked = 0;
function call(what) {
    const id = ++asked;
    core.stdin.write(JSON.stringify({id, ...what}) + '\n');
    return new Promise(answered => waiting.set(id, answered));
}

/// The headless launcher only remembers what it opens; the browser can follow the links.
let opened = 0;
async function followLinks() {
    const links = (await call({opened: true})).ok;
    for (const link of links.slice(opened)) if (link.startsWith('http')) tell({open: link});
    opened = links.length;
}

async function answerCall(request, response, command) {
    const window = request.headers['x-tolvu-key'];            // which no page of another site can send
    if (!window) return response.writeHead(403).end();
    let body = '';
    for await (const piece of request) body += piece;
    const answer = await call({window, command, args: JSON.parse(body)});
    void followLinks();
    if (answer.bytes !== undefined) {
        response.writeHead(200, {'content-type': 'application/octet-stream'}).end(Buffer.from(answer.bytes, 'base64'));
    } else {
        const headers = {
            'content-type': 'application/json',
            'x-tolvu-code': encodeURIComponent(answer.code ?? ''),
            'x-tolvu-about': encodeURIComponent(answer.about ?? ''),
        };
        response.writeHead(answer.error === undefined ? 200 : 400, headers)
            .end(JSON.stringify(answer.error ?? answer.ok));
    }
}

async function answerFromCore(response, address) {
    const {status, headers, body} = await call({scheme: 'app', address});
    response.writeHead(status, headers).end(Buffer.from(body, 'base64'));
}

/// "/media/WINDOW/SCHEME/…": no browser reads the program's own schemes.
async function answerMedia({method, headers: {range}}, response, path) {
    const [, , window, scheme, ...rest] = path.split('/');
    const address = `${scheme}://localhost/${rest.join('/')}`;
    const {status, headers, body} = await call({scheme, window, method, address, headers: range ? {range} : {}});
    response.writeHead(status, headers).end(Buffer.from(body, 'base64'));
}

async function answerFile(response, path) {
    try {
        const file = await readFile(join(built, normalize(path)));
        const isPage = extname(path) === '.html';
        response.writeHead(200, {'content-type': types[extname(path)] ?? 'application/octet-stream'})
            .end(isPage ? file.toString().replace('<link', `${bridge}\n<link`) : file);
    } catch {
        response.writeHead(404).end();
    }
}

const server = createServer((request, response) => {
    const path = decodeURIComponent(new URL(request.url, 'http://localhost').pathname);
    if (path === '/events') {
        response.writeHead(200, {'content-type': 'text/event-stream'});
        listeners.add(response);
        request.on('close', () => listeners.delete(response));
    } else if (path.startsWith('/ipc/')) {
        void answerCall(request, response, path.slice(5));
    } else if (path.startsWith('/media/')) {
        void answerMedia(request, response, path);
    } else if (/^\/(pictures|setup-logs)\//.test(path)) {
        void answerFromCore(response, path);
    } else {
        void answerFile(response, path === '/' ? '/index.html' : path);
    }
});

const bundled = bundles(built), latest = new Map();
let finished = Promise.resolve();                            // one after the other: they write the same files
const pages = bundle => ({
    name: 'pages',
    setup: build => build.onEnd(async ({errors, metafile}) => {
        if (errors.length) return;
        latest.set(bundle, metafile);
        if (latest.size < bundled.length) return;
        finished = finished.catch(() => {}).then(() => finish(built, [...latest.values()]));
        await finished;
        tell({changed: true});
    }),
});
for (const bundle of bundled)
    await (await context({...bundle, minify: false, sourcemap: 'inline', plugins: [pages(bundle)]})).watch();
server.listen(port, '127.0.0.1', () => console.log(`http://127.0.0.1:${port}`));
