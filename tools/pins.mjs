// Completes the reference documents with what follows from others: pins and companion packages of the releases that
// projects.json names, the files of games that are thereby reviewed, and what every recipe excludes.
//
//   node pins.mjs DOCUMENTS
//
// What only the release host knows, ids and sizes, is 0 where nobody has asked there yet (see review.mjs).
//
// A release that players may have installed stays: their backups can be restored only while it is known here. Whoever
// names a newer `release` or `companion` in projects.json puts what stood there first into the project's `earlier`:
//
//   "earlier": [{"release": {"tag": …, "file": …, "sha256": …}, "companion": {…}}]
//
// and, where its program had another name than today's, the `executable` to the release.
import {readFile, writeFile} from 'node:fs/promises';
import {join} from 'node:path';
import {companionFor, excludesOf, isForOneRelease, isSameCompanion, repositoryOf} from './projects.mjs';

const [folder] = process.argv.slice(2);
const names = ['catalogue', 'projects', 'installers', 'distribution-review'];
const [games, projects, installers, review] =
    await Promise.all(names.map(async name => JSON.parse(await readFile(join(folder, name + '.json'), 'utf8'))));
const gameOf = new Map(games.map(game => [game.id, game]));

const addressOf = (repository, tag, file) => `https://github.com/${repository}/releases/download/${tag}/${file}`;

function packageOf({tag, file, ...known}) {
    return {releaseId: 0, assetId: 0, bytes: 0, name: file, url: addressOf(known.repository, tag, file), ...known};
}

function addCompanion(recipe, project) {
    if (companionFor(recipe, project.companion.requiredTag)) return;
    const companion = packageOf(project.companion);
    if (isForOneRelease(project)) (recipe.historicalDependencies ??= []).push(companion);
    else recipe.dependency = companion;
}

function addEarlierCompanion(recipe, companion) {
    const known = recipe.historicalDependencies ??= [];
    if (!known.some(one => isSameCompanion(one, companion))) known.push(packageOf(companion));
}

/// The newest comes first: that is the one to be installed.
function addPin(recipe, {tag, file, sha256, executable}, isNewest) {
    const known = recipe.pins.find(pin => pin.sha256 === sha256);
    const pin = {releaseId: 0, assetId: 0, name: file, bytes: 0, sha256, executable, ...known, tag};
    const others = recipe.pins.filter(one => one !== known);
    recipe.pins = isNewest ? [pin, ...others] : [...others, pin];
}

function addReviewedFile(game, recipe, {tag, file, sha256}, companion = companionFor(recipe, tag)) {
    const files = review.gameAssets[game.id] ??= [];
    if (files.some(file => file.sha256 === sha256 && file.dependency?.archiveSha256 === companion?.sha256)) return;
    files.push({
        tag, assetId: 0, url: addressOf(repositoryOf(game), tag, file), name: file, size: 0, sha256,
        dependency: companion && {assetId: companion.assetId, archiveSha256: companion.sha256},
    });
}

for (const project of projects) {
    const {id, release, companion} = project;
    const game = gameOf.get(id), recipe = installers[id]?.recipe;
    if (!recipe) continue;
    recipe.excludes = excludesOf(recipe);
    if (companion) addCompanion(recipe, project);
    if (!release || (id === 'doukutsu-rs' && !companion)) continue;      // an engine that is nothing without its game
    addPin(recipe, release, true);
    if (game.category === 'Games') addReviewedFile(game, recipe, release);
}
for (const {id, earlier = []} of projects) {
    const game = gameOf.get(id), recipe = installers[id]?.recipe;
    for (const {release, companion} of recipe ? earlier : []) {
        if (companion) addEarlierCompanion(recipe, companion);
        if (release) addPin(recipe, release, false);
        if (release && game.category === 'Games') addReviewedFile(game, recipe, release, companion);
    }
}
const documents = {installers, 'distribution-review': review};
for (const [name, document] of Object.entries(documents))
    await writeFile(join(folder, name + '.json'), JSON.stringify(document));
