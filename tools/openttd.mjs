// In sample builds the system's own OpenTTD takes the place of the reviewed Windows builds, and its free graphics and
// music that of their companions. All are packed as the real ones are, and their sizes and digests go wherever those of
// the real ones stand.
import {execFileSync} from 'node:child_process';
import {mkdir, readdir, readFile, rm, writeFile} from 'node:fs/promises';
import {join} from 'node:path';
import {gunzipSync, gzipSync} from 'node:zlib';
import {companionFor} from './projects.mjs';
import {zip} from './zip.mjs';

const system = '/usr/share/games/openttd';

function tar(folder, name, files) {
    execFileSync('cmake', ['-E', 'tar', 'cf', name, '--format=gnutar', '--mtime=2026-01-01', ...files], {cwd: folder});
    return readFile(join(folder, name));
}

/// The files of one of the system's folders. Texts that it keeps compressed are unpacked.
async function filesIn(folder) {
    const entries = await readdir(join(system, folder), {withFileTypes: true});
    const names = entries.filter(entry => !entry.isDirectory()).map(({name}) => name).sort();
    return Promise.all(names.map(async name => {
        const content = await readFile(join(system, folder, name));
        return name.endsWith('.gz') ? [name.slice(0, -3), gunzipSync(content)] : [name, content];
    }));
}

/// The stretch that both packages have from a file on.
function sharedFrom(name, base, target) {
    const localHeader = 30, [baseOffset, targetOffset] = [base, target].map(one => one.indexOf(name) - localHeader);
    let bytes = 0;
    while (targetOffset + bytes < target.length && base[baseOffset + bytes] === target[targetOffset + bytes]) ++bytes;
    return {targetOffset, baseOffset, bytes};
}

export async function addOpenttd({packages, offerAt, edit, keep, digestOf, fingerprint}) {
    const work = join(packages, 'openttd');
    const tarOf = async (name, folder, files) => {
        await mkdir(join(work, folder), {recursive: true});
        await Promise.all(files.map(([name, content]) => writeFile(join(work, folder, name), content)));
        return tar(work, name, files.map(([name]) => `${folder}/${name}`));
    };
    await rm(work, {recursive: true, force: true});

    const folder = 'openttd-windows-win64', program = await readFile(join(packages, 'openttd.exe'));
    const inPackage = ([name, content]) => [`${folder}/${name}`, gzipSync(content)];
    const below = async name => (await filesIn(name)).map(([file, content]) => [`${name}/${file}`, content]);
    const common = [['engine', await readFile('/usr/games/openttd')], ...await below('baseset'), ...await below('lang')]
        .map(inPackage);
    const builds = new Map;
    await edit('official-distributions', async ({openttd}) => {
        for (const pin of openttd) {
            const content = zip([                             // what tells the versions apart comes first
                ['changelog.txt', `The system's own OpenTTD, in place of ${pin.version}.\n`],
                ['openttd.exe', Buffer.concat([program, Buffer.from(`# ${pin.version}\n`)])],
            ].map(inPackage).concat(common));
            Object.assign(pin, fingerprint(content));
            builds.set(pin.assetId, {...pin, content});
            await offerAt(pin.url, content);
        }
    });
    const [base, target] = [...builds.values()], told = ({version, bytes, sha256}) => ({version, bytes, sha256});
    await keep('openttd-delta', {
        base: told(base), target: told(target),
        reused: [sharedFrom(folder + '/engine', base.content, target.content)],
    });

    const graphics = await tarOf('graphics.tar', 'opengfx', await filesIn('baseset/opengfx'));
    await edit('installers', async ({openttd: {recipe}}) => {
        for (const pin of recipe.pins) {
            const {bytes, sha256} = builds.get(pin.assetId);
            Object.assign(pin, {bytes, sha256});
        }
        const companion = companionFor(recipe, target.version);
        Object.assign(companion, fingerprint(graphics));
        await offerAt(companion.url, graphics);
    });
    await edit('distribution-review', ({gameAssets}) => {
        for (const file of gameAssets.openttd) {
            const {bytes: size, sha256} = builds.get(file.assetId);
            Object.assign(file, {size, sha256});
            file.dependency.archiveSha256 = digestOf(graphics);
        }
    });

    const songs = await filesIn('baseset/openmsx');
    await edit('openmsx', async pack => {
        const music = await tarOf(pack.tarMember, 'openmsx', songs), archive = zip([[pack.tarMember, gzipSync(music)]]);
        let end = 0;
        const files = songs.map(([name, content]) => {
            const block = 512, offset = end + block;
            end = offset + Math.ceil(content.length / block) * block;
            return {name, offset, ...fingerprint(content)};
        });
        Object.assign(pack, {
            archiveBytes: archive.length, archiveSha256: digestOf(archive),
            tarBytes: music.length, tarSha256: digestOf(music), files,
        });
        await offerAt(pack.url, archive);
    });

    await edit('catalogue', games => {
        games.find(({id}) => id === 'openttd').description +=
            ' Here the system’s own stands in for it, to try the launcher without a network.';
    });
}
