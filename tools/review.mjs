#!/usr/bin/env node
// Reviews release files for the catalogue. Needs a network:
//
//   tools/review.mjs angband freedoom-1        the releases that data/projects.json names
//   tools/review.mjs --latest angband          the newest ones, which it then names
//
// Asks the release host for ids, sizes and digests, and writes pins and companion packages (installers.json), reviewed
// files (distribution-review.json) and releases (reviewed-releases.json). Whoever runs it has checked that the project
// may be distributed this way. The unit tests check the documents afterwards.
//
// What was reviewed before stays: players have it, and their backups can be restored only while it is known.
import {readFile, writeFile} from 'node:fs/promises';
import {join} from 'node:path';
import {companionFor, excludesOf, isForOneRelease, isSameCompanion, repositoryOf} from './projects.mjs';
import {fileURLToPath} from 'node:url';

const api = process.env.GITHUB_API ?? 'https://api.github.com';
const folder = process.env.DATA ?? fileURLToPath(new URL('../data', import.meta.url));
const names = ['catalogue', 'projects', 'installers', 'distribution-review', 'reviewed-releases'];
const [games, projects, installers, review, known] =
    await Promise.all(names.map(async name => JSON.parse(await readFile(join(folder, name + '.json'), 'utf8'))));

async function ask(repository, tag) {
    const answer = await fetch(`${api}/repos/${repository}/releases/${tag ? 'tags/' + tag : 'latest'}`, {
        headers: {'Accept': 'application/vnd.github+json', 'X-GitHub-Api-Version': '2022-11-28'},
    });
    if (!answer.ok) throw new Error(`${repository}: the release host answers ${answer.status}`);
    return answer.json();
}

/// The file's digest: the host's own, or the one that we knew. Two that differ are a reason to stop.
function digestOf(asset, expected) {
    const said = /^sha256:([0-9a-f]{64})$/i.exec(asset.digest ?? '')?.[1].toLowerCase();
    if (said && expected && said !== expected) throw new Error(`${asset.name} is not the file that was known: ${said}`);
    if (!said && !expected)
        throw new Error(`${asset.name} has no digest at its host. Add its sha256 to projects.json.`);
    return said ?? expected;
}

const approves = (recipe, name) => name.endsWith('.' + recipe.format) &&
    recipe.includes.every(piece => name.includes(piece)) && !excludesOf(recipe).some(piece => name.includes(piece));

async function companionOf({repository, tag, file, sha256, requiredTag, module}) {
    const release = await ask(repository, tag);
    const asset = release.assets.find(({name}) => name === file);
    if (!asset) throw new Error(`${repository} ${tag} has no ${file}`);
    return {repository, releaseId: release.id, assetId: asset.id, name: file, bytes: asset.size,
            url: asset.browser_download_url, sha256: digestOf(asset, sha256), requiredTag, module};
}

/// Puts `entry` in the place of the one that `isSame` finds, or at the end.
const replace = (list, entry, isSame) => [...list.filter(one => !isSame(one)), entry];

/// Puts the companion before those that came with earlier installs.
function addCompanion(recipe, companion, isForOne) {
    const {dependency, historicalDependencies = []} = recipe;
    const earlier = [!isForOne && dependency, ...historicalDependencies]
        .filter(one => one && !isSameCompanion(one, companion));
    if (!isForOne) recipe.dependency = companion;
    const all = isForOne ? [companion, ...earlier] : earlier;
    if (all.length) recipe.historicalDependencies = all;
}

async function reviewProject(id, wantsLatest) {
    const game = games.find(game => game.id === id);
    const project = projects.find(project => project.id === id);
    const recipe = installers[id]?.recipe;
    if (!game || !project || !recipe) throw new Error('the catalogue has no recipe for it');

    const companion = project.companion && await companionOf(project.companion);
    if (companion) addCompanion(recipe, companion, isForOneRelease(project));
    if (!project.release && companion) return;                // its own builds come from its own servers
    if (!project.release) throw new Error('the catalogue has no release for it');

    const repository = repositoryOf(game);
    const release = await ask(repository, wantsLatest ? '' : project.release.tag);
    const [, published] = /^https:\/\/github\.com\/(.+)\/releases\/tag\//.exec(release.html_url) ?? [];
    if (published?.toLowerCase() !== repository.toLowerCase())
        throw new Error(`the project has moved to ${published}. Name that in catalogue.json.`);
    const accepted = release.assets.filter(({name}) => approves(recipe, name.toLowerCase()));
    if (accepted.length > 1)
        throw new Error(`the recipe accepts several files: ${accepted.map(({name}) => name).join(', ')}`);
    const isKnown = release.tag_name === project.release.tag;
    const isWanted = ({name}) => isKnown ? name === project.release.file : approves(recipe, name.toLowerCase());
    const asset = release.assets.find(isWanted);
    if (!asset) throw new Error(`${release.tag_name} has no file for it`);
    const sha256 = digestOf(asset, isKnown ? project.release.sha256 : undefined);
    const {id: assetId, name, size, browser_download_url: url} = asset;
    const dependency = companionFor(recipe, release.tag_name) ?? null;

    if (project.release.sha256 !== sha256) (project.earlier ??= []).unshift({release: project.release});
    project.release = {tag: release.tag_name, file: name, sha256};
    const pin = {releaseId: release.id, assetId, name, bytes: size, sha256};
    recipe.pins = replace(recipe.pins, pin, one => one.assetId === assetId);
    if (game.category === 'Games') {
        const row = {label: 'Developer release', tag: release.tag_name, assetId, url, name, size, sha256};
        if (dependency) row.dependency = {assetId: dependency.assetId, archiveSha256: dependency.sha256};
        const isSame = one => one.assetId === assetId && one.dependency?.archiveSha256 === dependency?.sha256;
        review.gameAssets[id] = replace(review.gameAssets[id] ?? [], row, isSame);
    }
    known[id] = {
        gameId: id, releaseId: release.id, tag: release.tag_name, name: release.name ?? '', body: release.body ?? '',
        url: release.html_url, publishedAt: release.published_at ?? '', checkedAt: 0,
        assets: [{id: assetId, name, size, url, sha256, managed: true,
                  integritySource: asset.digest ? 'github' : 'reviewed-pinned', dependency}],
        prerelease: release.prerelease,
    };
}

const wanted = process.argv.slice(2).filter(argument => argument !== '--latest');
for (const id of wanted) {
    try {
        await reviewProject(id, process.argv.includes('--latest'));
        console.log(`${id}: reviewed ${known[id]?.tag ?? ''}`);
    } catch (problem) {
        console.error(`${id}: ${problem.message}`);
        process.exitCode = 1;
    }
}
const sorted = document => Object.fromEntries(Object.entries(document).sort(([a], [b]) => (a < b ? -1 : 1)));
review.gameAssets = sorted(review.gameAssets);
const documents = [games, projects, installers, review, sorted(known)];
const write = (name, document) => writeFile(join(folder, name + '.json'), JSON.stringify(document, null, 2) + '\n');
await Promise.all(names.map((name, i) => write(name, documents[i])));
