// What the pages know of reviewed mods: /data/mods.json, a list in the order of titles.
//
//   id, title, author, text
//   game               the game's id
//   category           "Textures"
//   version            that was reviewed; mods that the player fetches have none here
//   names              what the core calls it: its id, its file among a game's mods, its id to other mods
//   installs           true: the launcher installs it
//   restores           true: and can go back to what was there before its last change
//   needs              ids of the mods that come with it
//   requirements       what the player must have, in words
import {createHash} from 'node:crypto';
import {readFile} from 'node:fs/promises';
import {join} from 'node:path';

const fileOf = id => {
    const digest = createHash('sha256').update(id).digest('hex');
    return `tolvu-${digest.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '$1-$2-$3-$4-$5')}.nrm`;
};

export async function modsForPages(folder) {
    const [policies, ...lists] = await Promise.all(['native-policies', 'source-mods', 'native-mods', 'openmw-mods'].map(
        async name => JSON.parse(await readFile(join(folder, name + '.json'), 'utf8'))));
    const modForPages = ({
        id, title, author, summary, gameId, category, version, managed, managedNative, dependencies, requirements,
    }) => {
        const {nrmId} = managed ?? policies.find(policy => policy.id === managedNative) ?? {};
        return {
            id, title, author, text: summary, game: gameId, category, version,
            names: [id, fileOf(id), nrmId].filter(Boolean),
            installs: managed || managedNative ? true : undefined, restores: managedNative ? true : undefined,
            needs: dependencies ?? [], requirements,
        };
    };
    return lists.flat().map(modForPages).sort((a, b) => a.title.localeCompare(b.title, 'en', {numeric: true}));
}
