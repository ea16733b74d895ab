// Packs files into a ZIP archive that tells nothing of when and by whom it was made:
//
//   node pack.mjs ARCHIVE FILE…
import {readFile, writeFile} from 'node:fs/promises';
import {gzipSync} from 'node:zlib';
import {zip} from './zip.mjs';

const [archive, ...names] = process.argv.slice(2);
await writeFile(archive, zip(await Promise.all(names.map(async name => [name, gzipSync(await readFile(name))]))));
