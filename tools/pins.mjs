// Completes the reference documents with what follows from others: pins and companion packages of the releases that
// projects.json names, the files of games that are thereby reviewed, and what every recipe excludes.
//
//   node pins.mjs DOCUMENTS
//
// What only the release host knows, ids and sizes, is 0 where nobody has asked there yet (see review.mjs).
import {readFile, writeFile} from 'node:fs/promises';
import {join} from 'node:path';
import {companionFor, excludesOf, isForOneRelease, repositoryOf} from './projects.mjs';

const [folder] = process.argv.slice(2);
const names = ['catalogue', 'projects', 'installers', 'distribution-review'];
const [games, projects, installers, review] =
    await Promise.all(names.map(async name => JSON.parse(await readFile(join(folder, name + '.json'), 'utf8'))));
const gameOf = new Map(games.map(game => [game.id, game]));

const addressOf = (repository, tag, file) => `https://github.com/${repository}/releases/download/${tag}/${file}`;

function addCompanion(recipe, project) {
    const {tag, file, ...known} = project.companion;
    if (companionFor(recipe, known.requiredTag)) return;
    const url = addressOf(known.repository, tag, file);
    const companion = {releaseId: 0, assetId: 0, bytes: 0, name: file, url, ...known};
    if (isForOneRelease(project)) (recipe.historicalDependencies ??= []).push(companion);
    else recipe.dependency = companion;
}

function addPin({pins}, {tag, file, sha256}) {
    const pin = pins.find(pin => pin.sha256 === sha256);
    if (pin) pin.tag = tag;
    else pins.push({releaseId: 0, assetId: 0, name: file, bytes: 0, sha256, tag});
}

function addReviewedFile(game, recipe, {tag, file, sha256}) {
    const files = review.gameAssets[game.id] ??= [], companion = companionFor(recipe, tag);
    if (files.some(file => file.sha256 === sha256)) return;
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
    addPin(recipe, release);
    if (game.category === 'Games') addReviewedFile(game, recipe, release);
}
const documents = {installers, 'distribution-review': review};
for (const [name, document] of Object.entries(documents))
    await writeFile(join(folder, name + '.json'), JSON.stringify(document));
