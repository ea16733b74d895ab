// Adds our samples to the reference documents, and describes their releases as the release host would:
//
//   node sample.mjs PACKAGES OFFERED DOCUMENTS MODS ABOUT…
//
// PACKAGES is the folder that holds the file of each release, the free episodes and the packed mods, OFFERED the one
// that the local service offers, and MODS that of the mods as they were written. Each ABOUT tells of games of our own,
// or of stand-ins for games of the catalogue. Of each the launcher knows the first release beforehand, and finds the
// others when it asks.
import {createHash} from 'node:crypto';
import {mkdir, readFile, writeFile} from 'node:fs/promises';
import {basename, dirname, join} from 'node:path';
import {addOpenttd} from './openttd.mjs';

const [packages, offered, documents, mods, ...abouts] = process.argv.slice(2);
const community = 'community.tolvu.example';

const readJson = async path => JSON.parse(await readFile(path, 'utf8'));
const digestOf = content => createHash('sha256').update(content).digest('hex');
const fingerprint = content => ({bytes: content.length, sha256: digestOf(content)});

async function offer(path, content) {
    const file = join(offered, path);
    await mkdir(dirname(file), {recursive: true});
    await writeFile(file, content);
}

/// Offers it in place of what lies at the address.
function offerAt(url, content) {
    const {host, pathname} = new URL(url), [, owner, project, , , tag, name] = pathname.split('/');
    const path = host === 'github.com' ? join(owner, project, tag, name) : join(host, pathname.replace(/\/$/, ''));
    return offer(path, content);
}

const keep = (name, document) => writeFile(join(documents, name + '.json'), JSON.stringify(document));

async function edit(name, change) {
    const document = await readJson(join(documents, name + '.json'));
    await change(document);
    await keep(name, document);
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

/// Offers builds of a game that are not out yet, which are packed as its releases, and tells of them as the marketplace
/// keeps them.
async function publishPreviews({builds, ...listing}) {
    const told = await Promise.all(builds.map(async ({file, ...build}) => {
        const content = await readFile(join(packages, file));
        await offer(`packages.tolvu.example/marketplace-builds/private/${listing.id}/${build.id}.zip`, content);
        return {
            ...build, listingId: listing.id, archiveBytes: content.length, archiveSha256: digestOf(content),
            state: 'preview-published',
        };
    }));
    await offer(`${community}/marketplace.json`, JSON.stringify({listings: [{...listing, revision: 1}], builds: told}));
}

async function add({game, id = game.id, support, repository, releases}) {
    const published = await Promise.all(releases.map(publish(id, repository))), [{tag, asset, name, body}] = published;
    if (game) await edit('catalogue', games => {
        const known = games.find(game => game.id === id);
        known ? Object.assign(known, game) : games.push(game);
    });
    await edit('projects', projects => projects.some(project => project.id === id) || projects.push({id}));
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
    const content = await readFile(join(packages, basename(url)));
    await offerAt(url, content);
    return fingerprint(content);
}

/// What a mod says of itself. Texture packs may go without.
const manifestOf = folder => readJson(join(mods, folder, 'mod.json')).catch(() => undefined);

function requirementsOf(manifest) {
    if (!manifest) return {manifest: 'missing'};
    const needed = manifest.dependencies.map(text => text.split(':'))
        .map(([modId, minimumVersion = null]) => ({modId, minimumVersion}));
    return {
        manifest: 'declared', modId: manifest.id, modVersion: manifest.version,
        minimumGameVersion: manifest.minimum_raradu_version, required: needed, optional: [],
    };
}

/// Offers the versions of a texture pack, the newest first, and tells of them as the Workshop does.
async function publishPack({versions, ...listing}) {
    const {listingId} = listing, projectId = 'zelda64';
    const published = await Promise.all(Object.entries(versions).map(async ([publicationId, folder]) => {
        const content = await readFile(join(packages, folder + '.rtz'));
        await offer(`packages.tolvu.example/marketplace-builds/private/${listingId}/${publicationId}.zip`, content);
        return {
            version: {
                listingId, format: 'rt64-texture-v1', projectId, publicationId, version: folder.split('-').at(-1),
                archiveSha256: digestOf(content), archiveBytes: content.length,
            },
            requirements: requirementsOf(await manifestOf(folder)),
        };
    }));
    return {listing: {...listing, projectId}, versions: published};
}

/// Offers a mod at its host, and tells of it as the reviewed mods are told of.
async function publishMod({package: name, folder, summary, needs}) {
    const [archive, payload] = await Promise.all(['.zip', '.nrm'].map(kind => readFile(join(packages, folder + kind))));
    const {id, version, minimum_raradu_version, display_name, authors: [author], dependencies} =
        await manifestOf(folder);
    const idOf = name => `tolvu-samples-${name.toLowerCase()}`;
    const place = `mods.tolvu.example/package/download/Samples/${name}/${version}`;
    const page = `https://mods.tolvu.example/package/Samples/${name}/`;
    await offer(place, archive);
    return {
        id: idOf(name), gameId: 'zelda64', provider: 'tolvu', title: display_name, author, category: 'Sample', summary,
        url: page, evidence: page, version, providerPackage: `Samples-${name}`, compatibility: 'Made for the stand-in.',
        requirements: [], checkedAt: '2026-01-01',
        managed: {
            kind: 'zelda64-nrm', minimumGameVersion: minimum_raradu_version, archiveUrl: `https://${place}/`,
            archiveBytes: archive.length, archiveSha256: digestOf(archive), payloadPath: folder + '.nrm',
            payloadBytes: payload.length, payloadSha256: digestOf(payload), nrmId: id, version, dependencies,
            providerDependencies: needs.map(name => ({id: idOf(name), minimumVersion: '1.0.0'})),
        },
        dependencies: needs.map(idOf),
    };
}

/// An archive of ours in place of the one that was reviewed, at the same address.
async function standInForMod(policy, archive) {
    const [whole, ...files] = await Promise.all(
        [archive, policy.payload.path, policy.library.path].map(name => readFile(join(packages, name))));
    await offerAt(policy.archiveUrl, whole);
    Object.assign(policy, {archiveBytes: whole.length, archiveSha256: digestOf(whole)});
    for (const [at, member] of [policy.payload, policy.library].entries())
        Object.assign(member, fingerprint(files[at]));
}

const offeredMods = await readJson(join(mods, 'about.json'));
await offer(`${community}/workshop.json`, JSON.stringify(await Promise.all(offeredMods.packs.map(publishPack))));
await publishPreviews(await readJson(join(mods, '../paper-boats/next-season.json')));
const ownMods = await Promise.all(offeredMods.mods.map(publishMod));
await edit('source-mods', known => known.push(...ownMods));
await edit('native-policies', ([policy]) => standInForMod(policy, 'kv.zip'));
await edit('native-mods', ([mod]) => {
    mod.summary = 'A stand-in for a mod with code of its own. It comes with its library, and does nothing.';
});
const known = await Promise.all(['source-mods', 'native-mods'].map(name => readJson(join(documents, name + '.json'))));
await offer(`${community}/api/mods`, JSON.stringify({version: 3, mods: known.flat()}));

for (const about of abouts)
    for (const sample of [await readJson(about)].flat()) await add(sample);
await edit('shareware', async ({devilutionx, rigelengine}) => {
    Object.assign(devilutionx, await standIn(devilutionx));
    const {bytes, sha256} = await standIn(rigelengine);
    Object.assign(rigelengine, {archiveBytes: bytes, archiveSha256: sha256});
    for (const file of rigelengine.files) Object.assign(file, fingerprint(await readFile(join(packages, file.path))));
});
await addOpenttd({packages, offerAt, edit, keep, digestOf, fingerprint});
