// Adds our sample game to the reference documents, and describes its releases as the release host would:
//
//   node sample.mjs ABOUT PACKAGES RELEASES DOCUMENTS
//
// PACKAGES is the folder that holds the file of each release, and RELEASES the one that the local service offers:
// OWNER/PROJECT/TAG/FILE. The launcher knows the first release beforehand and finds the others when it asks.
import {createHash} from 'node:crypto';
import {mkdir, readFile, writeFile} from 'node:fs/promises';
import {join} from 'node:path';

const [about, packages, offered, documents] = process.argv.slice(2);
const {game, support, repository, releases} = JSON.parse(await readFile(about, 'utf8'));
const page = `https://github.com/${repository}/releases`;

async function publish({tag, ...release}, at) {
    const name = `${game.id}-${tag.slice(1)}-windows.zip`, content = await readFile(join(packages, name));
    const asset = {
        id: at + 1, name, size: content.length, url: `${page}/download/${tag}/${name}`,
        sha256: createHash('sha256').update(content).digest('hex'),
    };
    const folder = join(offered, repository, tag), {url, sha256, ...file} = asset;
    await mkdir(folder, {recursive: true});
    await writeFile(join(folder, name), content);
    await writeFile(join(folder, 'release.json'), JSON.stringify({
        ...release, id: at + 1, assets: [{...file, browser_download_url: url, digest: 'sha256:' + sha256}],
    }));
    return {...release, tag, asset};
}

async function edit(name, change) {
    const path = join(documents, name + '.json');
    const document = JSON.parse(await readFile(path, 'utf8'));
    change(document);
    await writeFile(path, JSON.stringify(document));
}

const published = await Promise.all(releases.map(publish)), [{tag, asset, name, body}] = published;
await edit('catalogue', games => games.push(game));
await edit('projects', projects => projects.push({id: game.id}));
await edit('installers', installers => { installers[game.id] = support; });
await edit('distribution-review', ({gameAssets}) => {
    gameAssets[game.id] = published.map(({tag, asset: {id, ...file}}) => ({tag, assetId: id, ...file}));
});
await edit('reviewed-releases', known => {
    known[game.id] = {
        gameId: game.id, releaseId: 1, tag, name, body, url: `${page}/tag/${tag}`, publishedAt: '', checkedAt: 0,
        assets: [{...asset, managed: true, integritySource: 'github'}],
    };
});
