// Adds our samples to the reference documents, and describes their releases as the release host would:
//
//   node sample.mjs PACKAGES OFFERED DOCUMENTS ABOUT…
//
// PACKAGES is the folder that holds the file of each release and the free episodes, and OFFERED the one that the local
// service offers. Each ABOUT tells of games of our own, or of stand-ins for games of the catalogue. Of each the
// launcher knows the first release beforehand, and finds the others when it asks.
import {createHash} from 'node:crypto';
import {mkdir, readFile, writeFile} from 'node:fs/promises';
import {basename, dirname, join} from 'node:path';

const [packages, offered, documents, ...abouts] = process.argv.slice(2);

const digestOf = content => createHash('sha256').update(content).digest('hex');

async function offer(path, content) {
    const file = join(offered, path);
    await mkdir(dirname(file), {recursive: true});
    await writeFile(file, content);
}

async function edit(name, change) {
    const path = join(documents, name + '.json');
    const document = JSON.parse(await readFile(path, 'utf8'));
    await change(document);
    await writeFile(path, JSON.stringify(document));
}

const publish = (gameId, repository) => async ({tag, file: name, ...release}, at) => {
    const content = await readFile(join(packages, name));
    const asset = {
        id: at + 1, name, size: content.length,
        url: `https://github.com/${repository}/releases/download/${tag}/${name}`,
        sha256: digestOf(content),
    };
    const {url, sha256, ...file} = asset;
    await offer(join(repository, tag, name), content);
    await offer(join(repository, tag, 'release.json'), JSON.stringify({
        ...release, gameId, id: at + 1, assets: [{...file, browser_download_url: url, digest: 'sha256:' + sha256}],
    }));
    return {...release, tag, asset};
};

async function add({game, id = game.id, support, repository, releases}) {
    const published = await Promise.all(releases.map(publish(id, repository))), [{tag, asset, name, body}] = published;
    if (game) {
        await edit('catalogue', games => games.push(game));
        await edit('projects', projects => projects.push({id}));
    }
    await edit('installers', installers => {
        const {recipe} = installers[id] = {...installers[id], ...support};
        recipe.pins = published.map(({tag, asset: {id, name, size, sha256}}, at) =>
            ({releaseId: at + 1, assetId: id, name, bytes: size, sha256, tag}));
    });
    await edit('distribution-review', ({gameAssets}) => {
        gameAssets[id] = published.map(({tag, asset: {id, ...file}}) => ({tag, assetId: id, ...file}));
    });
    await edit('reviewed-releases', known => {
        known[id] = {
            gameId: id, releaseId: 1, tag, name, body, url: `https://github.com/${repository}/releases/tag/${tag}`,
            publishedAt: '', checkedAt: 0, assets: [{...asset, managed: true, integritySource: 'github'}],
        };
    });
}

/// The episode's file in place of the one that is pinned, at the same address.
async function standIn({url}) {
    const {host, pathname} = new URL(url), content = await readFile(join(packages, basename(pathname)));
    const [, owner, project, , , tag, name] = pathname.split('/');
    await offer(host === 'github.com' ? join(owner, project, tag, name) : join(host, pathname), content);
    return {bytes: content.length, sha256: digestOf(content)};
}

for (const about of abouts)
    for (const sample of [JSON.parse(await readFile(about, 'utf8'))].flat()) await add(sample);
await edit('shareware', async ({devilutionx, rigelengine}) => {
    Object.assign(devilutionx, await standIn(devilutionx));
    const {bytes, sha256} = await standIn(rigelengine);
    Object.assign(rigelengine, {archiveBytes: bytes, archiveSha256: sha256});
    for (const file of rigelengine.files) {
        const content = await readFile(join(packages, file.path));
        Object.assign(file, {bytes: content.length, sha256: digestOf(content)});
    }
});
