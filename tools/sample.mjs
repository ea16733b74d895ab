// Adds our sample game to the reference documents, and describes its release as the release host would:
//
//   node sample.mjs ABOUT PACKAGE RELEASES DOCUMENTS
//
// RELEASES is the folder that the local service offers: OWNER/PROJECT/TAG/FILE.
import {createHash} from 'node:crypto';
import {mkdir, readFile, writeFile} from 'node:fs/promises';
import {basename, join} from 'node:path';

const [about, packagePath, releases, documents] = process.argv.slice(2);
const {game, support, release} = JSON.parse(await readFile(about, 'utf8'));
const content = await readFile(packagePath);
const sha256 = createHash('sha256').update(content).digest('hex');
const page = `https://github.com/${release.repository}/releases`;
const asset = {id: 1, name: basename(packagePath), size: content.length};
const url = `${page}/download/${release.tag}/${asset.name}`;

const folder = join(releases, release.repository, release.tag);
await mkdir(folder, {recursive: true});
await writeFile(join(folder, asset.name), content);
await writeFile(join(folder, 'release.json'), JSON.stringify({
    id: 1, name: release.name, body: release.body,
    assets: [{...asset, browser_download_url: url, digest: 'sha256:' + sha256}],
}));

async function edit(name, change) {
    const path = join(documents, name + '.json');
    const document = JSON.parse(await readFile(path, 'utf8'));
    change(document);
    await writeFile(path, JSON.stringify(document));
}

await edit('catalogue', games => games.push(game));
await edit('projects', projects => projects.push({id: game.id}));
await edit('installers', installers => { installers[game.id] = support; });
await edit('distribution-review', ({gameAssets}) => {
    gameAssets[game.id] = [{tag: release.tag, assetId: asset.id, url, name: asset.name, size: asset.size, sha256}];
});
await edit('reviewed-releases', known => {
    known[game.id] = {
        gameId: game.id, releaseId: 1, tag: release.tag, name: release.name, body: release.body,
        url: `${page}/tag/${release.tag}`, publishedAt: '', checkedAt: 0,
        assets: [{...asset, url, sha256, managed: true, integritySource: 'github'}],
    };
});
