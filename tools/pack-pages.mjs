// Prepares the built pages for their way into the program:
//
//   node pack-pages.mjs FOLDER PACKED
//
// PACKED/assets gets every file, compressed with Brotli. PACKED/page_scripts gets a file for each page with the
// script sources that its policy admits: those of all bundles, then those of the page's inline scripts.
import { createHash } from 'node:crypto';
import { mkdir, readFile, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, constants } from 'node:zlib';

const [folder, packed] = process.argv.slice(2);
const quality = { params: { [constants.BROTLI_PARAM_QUALITY]: 9 } };
const compress = promisify(brotliCompress);
const source = (script) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`;
const write = async (path, content) => {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, content);
};

const files = new Map();
for (const name of (await readdir(folder, { recursive: true })).sort())
  if ((await stat(join(folder, name))).isFile()) files.set(name, await readFile(join(folder, name)));

await rm(packed, { recursive: true, force: true });
await Promise.all([...files].map(async ([name, content]) => write(join(packed, 'assets', name), await compress(content, quality))));

const bundles = [...files].filter(([name]) => name.endsWith('.js')).map(([, content]) => source(content));
for (const [name, content] of files) {
  if (!name.endsWith('.html')) continue;
  const inline = content.toString().matchAll(/<script(?![^>]*\ssrc=)[^>]*>(.*?)<\/script>/gis);
  await write(join(packed, 'page_scripts', name), [...bundles, ...[...inline].map(([, script]) => source(script))].join(' '));
}
