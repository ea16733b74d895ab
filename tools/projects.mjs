// What the pages know of the catalogue: /data/projects.json, a list in the order of titles. The core alone decides what
// happens; this is for showing. Members without a value are left out.
//
//   id, title          "nanosaur", "Nanosaur"
//   category           "Games", "Emulators", "Tools" or "Apps"
//   status             "available", "experimental", "source-only", "build-kit" or "development"
//   kind, genre        "Source port", "Action"
//   original           the platform on which the game first appeared: "Macintosh"
//   system             the same as suggestions tell it, where that differs
//   text               what it is, in a sentence or two
//   requirements       what the player must supply
//   developer, license
//   source, homepage   web addresses; `open_project` opens them
//   guide              true: the developer has a setup guide
//   browser            true: it can be played on a web page
//   mode               "engine": the launcher installs it; "setup": it installs a program that makes the game out of
//                      the player's own data; "manual": the player installs it
//   notes              what installing does, or why the launcher does not
//   program            the file that starts
//   disc               true: its data is made out of the player's own disc before the first start
//   reviewed           true: a file of it is known that may be offered. Else its review is pending.
//   sample             true: one of our own samples, there to try the launcher without a network
import {readFile} from 'node:fs/promises';
import {join} from 'node:path';

/// The companion package that the recipe expects with a release of that tag.
export const companionFor = ({dependency, historicalDependencies = []}, tag) =>
    [dependency, ...historicalDependencies].find(one => one?.requiredTag === tag) ?? dependency;

export const isSameCompanion = (one, other) => one.sha256 === other.sha256 && one.requiredTag === other.requiredTag;

/// Whether only one release has the companion package, and the others go without. Where the index names the release
/// that is installed, none does without it.
export const isForOneRelease = ({release, companion}) => companion.requiredTag && !release;

/// What no package has in its name: builds for other processors, and data for debuggers. Each recipe adds its own.
export const excludesOf = recipe => ['arm64', 'symbols', 'debug', 'pdb', 'dbg', 'dsym', ...recipe.excludes];

/// Where a game's releases are published: "OWNER/NAME".
export function repositoryOf({source}) {
    const repository = source.replace('https://github.com/', '');
    return repository === 'RPCS3/rpcs3' ? 'RPCS3/rpcs3-binaries-win' : repository;           // apart from its code
}

const isReviewed = (game, recipe, files = []) => game.category === 'Games'
    ? files.some(({tag, dependency}) => dependency?.archiveSha256 === companionFor(recipe, tag)?.sha256)
    : recipe.pins.length > 0;

export async function projectsForPages(folder) {
    const read = async name => JSON.parse(await readFile(join(folder, name + '.json'), 'utf8'));
    const [games, index, installers, review, editions] = await Promise.all(
        ['catalogue', 'projects', 'installers', 'distribution-review', 'browser-editions'].map(read));
    const published = new Map(index.map(project => [project.id, project]));
    const projects = games.map(game => {
        const {mode, notes, recipe} = installers[game.id] ?? {};
        const {homepage, license} = published.get(game.id) ?? {};
        const {
            id, title, category, status, kind, genre, original, discoverySystem, requirements, developer, source,
            sample,
        } = game;
        return {
            id, title, category, status, kind, genre, original, system: discoverySystem,
            text: game.description, requirements, developer, license, source: source || undefined, homepage,
            guide: game.setupGuide ? true : undefined,
            browser: id in editions || undefined,
            mode, notes, program: recipe?.executable,
            disc: ['jak1', 'jak2'].includes(recipe?.setup) || undefined,
            reviewed: (recipe && isReviewed(game, recipe, review.gameAssets[id])) || undefined,
            sample,
        };
    });
    return projects.sort((a, b) => a.title.localeCompare(b.title, 'en', {numeric: true}));
}
