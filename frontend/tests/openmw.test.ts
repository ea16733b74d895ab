import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import type {Refusal} from '../src/core/api';
import type {ImportPlan, ModProfile, ModProfiles} from '../src/core/records';
import {soon} from './soon';

/// A core with one mod, which is damaged.
const core: ModProfiles = {
    version: 1, revision: 0, profiles: [], reviews: {}, pendingImports: [],
    packages: [{
        id: 'local-1', title: 'Lanterns', version: 'a', gameId: 'openmw', provider: '',
        dependencies: [], plugins: [], versions: [],
    }],
};
const refuse = (text: string, code = '', about = '') =>
    new Response(JSON.stringify(text), {status: 400, headers: {'x-tolvu-code': code, 'x-tolvu-about': about}});

const noPlan = {token: 't', title: 'Lanterns', format: '', skippedFiles: 0, modId: null};
const asked: string[] = [];
let plan: ImportPlan | null = null, damage = 'local-1 has changed or is damaged.';

async function answer(command: string, {profiles, revision}: {profiles: ModProfile[]; revision: number}) {
    asked.push(command);
    if (command === 'mod_profile_finish_import')
        return refuse('The profile changed during import. Cancel this plan and choose the archive again.',
            'outdated_plan');
    if (command === 'mod_profile_prepare_import') return Response.json(plan);
    if (command === 'mod_profile_verify_files') return refuse(damage, '', 'local-1');
    if (command === 'mod_profiles_save') {
        if (revision !== core.revision) return refuse('Profiles changed. Reload them before saving.');
        core.profiles = profiles;
        ++core.revision;
    }
    return Response.json(core);
}
const fetch = (path: string, {body}: {body: string}) => answer(path.slice('/ipc/'.length), JSON.parse(body));
Object.assign(globalThis, {
    fetch, window: {addEventListener() {}}, location: {hash: ''}, addEventListener() {},
    document: {
        hidden: false, querySelectorAll: () => [], addEventListener() {}, documentElement: {classList: {toggle() {}}},
    },
});
const profiles = import('../src/library/openmw');

test('changes build on each other, and one that was overtaken by somebody else can be tried again', async () => {
    const {changeMods, lookAtProfiles, modProfiles, newProfile, saveProfiles} = await profiles;
    await lookAtProfiles();
    const evening = newProfile('Evening & Night');
    equal(/^evening-night-[a-z0-9]+$/.test(evening.id), true);
    await saveProfiles(profiles => [...profiles, evening]);
    const add = (id: string) => changeMods(evening.id, mods => [...mods, {id, version: null, enabled: true}]);
    await Promise.all([add('local-1'), add('maps')]);
    const mods = () => modProfiles.value!.profiles[0].mods.map(({id}) => id);
    deepEqual(mods(), ['local-1', 'maps']);

    ++core.revision;
    await rejects(() => add('stones'), /Reload them/);
    await add('stones');
    deepEqual(mods(), ['local-1', 'maps', 'stones']);
});

test('a mod that was switched off and moved stays off, and one that was removed stays away', async () => {
    const {changeMod, changeMods, modProfiles, moveMod} = await profiles;
    const [{id}] = modProfiles.value!.profiles;
    await Promise.all([
        changeMod(id, 'local-1', () => ({enabled: false})), moveMod(id, 'local-1', 1),
        changeMods(id, mods => mods.filter(mod => mod.id !== 'maps')), moveMod(id, 'maps', 1),
    ]);
    deepEqual(modProfiles.value!.profiles[0].mods.map(mod => [mod.id, mod.enabled]),
        [['local-1', false], ['stones', true]]);
});

test('a mod that another one needs is switched on in its place, or comes last', async () => {
    const {changeMods, enableMod, modProfiles} = await profiles;
    const [{id, mods: before}] = modProfiles.value!.profiles;
    await enableMod(id, 'local-1');
    await enableMod(id, 'maps');
    deepEqual(modProfiles.value!.profiles[0].mods.map(mod => [mod.id, mod.enabled]),
        [['local-1', true], ['stones', true], ['maps', true]]);
    await changeMods(id, () => before);
});

test('what the player changes during an import is saved after it', async () => {
    const {changeMod, importArchive, isImporting, modProfiles, planToChoose} = await profiles;
    const [{id}] = modProfiles.value!.profiles;
    plan = {...noPlan, components: [], warnings: [], profileId: id};
    asked.length = 0;
    const isImported = importArchive(id), isSaved = changeMod(id, 'stones', () => ({enabled: false}));
    await soon(() => planToChoose.value !== null);
    equal(planToChoose.value?.token, 't');
    deepEqual(asked, ['mod_profile_prepare_import']);
    equal(isImporting.value, true);
    planToChoose.value = plan = null;                         // the player is done with it
    await isImported;
    await isSaved;
    equal(isImporting.value, false);
    deepEqual(asked, ['mod_profile_prepare_import', 'mod_profiles_save']);
});

test('an import that was overtaken by a change offers to begin again', async () => {
    const {finishImport, modProfiles} = await profiles;
    const [{id}] = modProfiles.value!.profiles;
    const plan = {...noPlan, components: [], warnings: [], profileId: id};
    asked.length = 0;
    const {remedy}: Refusal = await finishImport(plan, ['component-0']).catch(refusal => refusal);
    equal(remedy?.label, 'Choose the archive again…');
    await remedy!.act();
    deepEqual(asked.filter(command => command !== 'mod_profiles_snapshot'),
        ['mod_profile_finish_import', 'mod_profile_cancel_import', 'mod_profile_prepare_import']);
});

test('a profile that is to be played while an archive is imported starts when that is in place', async () => {
    const {importArchive, modProfiles, playProfile} = await profiles;
    const [{id}] = modProfiles.value!.profiles;
    plan = {
        ...noPlan, components: [{id: 'component-0', label: '', files: [], plugins: []}],
        warnings: ['Choose.'], profileId: id,
    };
    asked.length = 0;
    const isImported = importArchive(id).catch(() => {});
    await playProfile(id);
    await isImported;
    deepEqual(asked.filter(one => /finish|launch/.test(one)), ['mod_profile_finish_import', 'mod_profile_launch']);
});

test('a refusal about a mod calls it by its title and offers to import it again', async () => {
    const {checkFiles, modProfiles} = await profiles;
    await rejects(() => checkFiles(modProfiles.value!.profiles[0].id), (refusal: Refusal) => {
        equal(refusal.message, 'Lanterns has changed or is damaged.');
        equal(refusal.remedy?.label, 'Import Lanterns…');
        return true;
    });
    damage = 'The selected file is unavailable.';
    await rejects(() => checkFiles(modProfiles.value!.profiles[0].id), /^Error: Lanterns: The selected file/);
});

test('what keeps a profile from being played comes with what would put it right', async () => {
    const {issueOf, modProfiles} = await profiles;
    const lights = {id: 'lights', version: 'a', enabled: true}, stones = {...lights, id: 'stones', enabled: false};
    const packages = [{
        ...core.packages[0], id: 'lights', dependencies: ['maps', 'stones'],
        versions: [{version: 'a', title: '', importedAt: 0, plugins: []}],
    }, {...core.packages[0], id: 'walls', plugins: ['Walls.esp']}];
    const helps = (mod: string | undefined, mods = [lights, stones], issue = 'No.') => {
        const profile: ModProfile = {id: 'p', name: '', gameId: 'openmw', mods};
        modProfiles.value = {...core, packages, reviews: {p: {issues: [issue], mod, overrides: []}}};
        const {text, ...help} = issueOf(profile)!;
        return help;
    };
    deepEqual(helps(undefined), {lacksGame: true});
    deepEqual(helps('stones'), {unfetched: 'stones'});
    deepEqual(helps('lights', [{...lights, version: 'b'}]), {unfetched: 'lights', here: packages[0].version});
    deepEqual(helps('lights', [lights, stones, {...stones, id: 'maps', enabled: true}]), {needed: 'stones'});
    const all = ['lights', 'maps', 'stones'].map(id => ({...lights, id}));
    deepEqual(helps('lights', all), {lacking: 'lights'});
    deepEqual(helps('lights', all, 'Missing required plugin: walls.esp'), {needed: 'walls'});
    deepEqual(helps('lights', all, 'Missing required plugin: Old Walls.esp'), {lacking: 'lights'});
});
