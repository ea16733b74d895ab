// Mods for OpenMW: profiles, each a set of mods that is played with saves and settings of its own.
import {computed, signal} from '@preact/signals';
import {invoke, type Refusal} from '../core/api';
import {keepEqual} from '../core/equal';
import {longWork} from '../core/long-work';
import {queue} from '../core/queue';
import type {ImportPlan, ModChoice, ModPackage, ModProfile, ModProfiles, StorageProgress} from '../core/records';
import {reviewedMods, withModTitles} from './mods';
import {started} from './play';
import {closeDialog} from '../parts/dialog';
import {tell} from '../parts/toast';

export const openmw = 'openmw';
/// Beside the field for the engine's version, by which the core tells what it can do.
export const versionHint = 'The version that you have, such as 0.49.0.';

export const modProfiles = signal<ModProfiles | null>(null);
/// What takes a while now, in words.
export const modWork = signal('');
/// How far that is, when the player may stop it.
export const modProgress = signal<StorageProgress | null>(null);
export const modShare = computed(() => {
    const {done, total} = modProgress.value ?? {};
    return total ? Math.min(done! / total, 1) : undefined;
});
export const stopModWork = () => invoke('end_operation', {name: modProgress.value!.gameId});

const show = (latest: ModProfiles | null) => {
    if (latest) modProfiles.value = keepEqual(modProfiles.value, latest);
};

export async function lookAtProfiles() {
    show(await invoke('mod_profiles_snapshot'));
}

/// A package is called like its archive, whose name may end with numbers.
export const titleOf = (modId: string) =>
    reviewedMods.value.find(({id}) => id === modId)?.title
        ?? modProfiles.value?.packages.find(({id}) => id === modId)?.title ?? modId;

const profileOf = (profileId: string) => modProfiles.value?.profiles.find(({id}) => id === profileId);

/// A mod as a profile first takes it: with the files that were imported last, if any were.
export const newChoice = (id: string): ModChoice =>
    ({id, version: modProfiles.value!.packages.find(one => one.id === id)?.version ?? null, enabled: true});

/// A sentence of the core with mods called by their titles.
export const named = (sentence: string) =>
    (modProfiles.value?.packages ?? []).reduce((text, {id, title}) =>
        (text.startsWith(`${title} `) ? titleOf(id) + text.slice(title.length) : text.replaceAll(id, titleOf(id))),
    withModTitles(sentence));

/// What was wrong with a mod's files when they were last checked, by the mod's id. It holds for that version of it.
const damages = signal<Record<string, {version: string | null; text: string}>>({});
export const damageOf = ({id, version}: ModChoice) =>
    (damages.value[id]?.version === version ? damages.value[id].text : undefined);
const setRight = (...modIds: string[]) => {
    damages.value = Object.fromEntries(Object.entries(damages.value).filter(([id]) => !modIds.includes(id)));
};

/// What keeps a profile from being played, in the core's words, and what would put it right.
export interface Issue {
    text: string;
    /// The game's own data, which come first.
    lacksGame?: boolean;
    /// A mod whose files are to be imported.
    unfetched?: string;
    /// The version of them that is here, from another profile or an earlier import.
    here?: string;
    /// A mod that another one needs.
    needed?: string;
    /// One that lacks what nobody here has.
    lacking?: string;
}

export function issueOf({id, mods}: ModProfile): Issue | undefined {
    const {issues: [text], mod: about} = modProfiles.value!.reviews[id] ?? {issues: []};
    if (!text) return;
    if (!about) return {text, lacksGame: true};
    const version = mods.find(mod => mod.id === about)?.version;
    const known = modProfiles.value!.packages.find(one => one.id === about);
    if (!known) return {text, unfetched: about};
    if (!known.versions.some(one => one.version === version)) return {text, unfetched: about, here: known.version};
    const isOff = (id: string) => !mods.some(mod => mod.id === id && mod.enabled);
    // Where nobody reviewed the mod, the core names the plugin that it needs.
    const bringsIt = ({id, plugins}: ModPackage) => isOff(id)
        && plugins.some(one => text.toLowerCase().endsWith(`: ${one.toLowerCase()}`));
    const needed = known.dependencies.find(isOff) ?? modProfiles.value!.packages.find(bringsIt)?.id;
    return needed ? {text, needed} : {text, lacking: about};
}

/// The same for files that the last check found damaged. Nobody knows whether they still are until the next one.
export function damageIn({mods}: ModProfile): Issue | undefined {
    const damaged = mods.find(mod => mod.enabled && damageOf(mod));
    return damaged && {text: damageOf(damaged)!, unfetched: damaged.id};
}

const oneByOne = queue();
/// A change to profiles is over before the next begins. An import is one change, from its archive to the last file: the
/// core never takes a plan that is older than the last change to any profile.
const changes = queue();
/// Until then changes wait, so no dialog may wait for one: the choice from the archive waits for the dialog.
export const isImporting = signal(false);
const hearOf = longWork({
    endsWith: 'launcher',
    loss: () => isImporting.value
        && 'An archive of mods is being imported. Changes to profiles since then are not saved yet.',
});
hearOf('tolvu-mod-progress', progress => (modProgress.value = progress));
const importing = <Answer>(act: () => Promise<Answer>) => changes(() => {
    isImporting.value = true;
    return act().finally(() => (isImporting.value = false));
});

/// The core does one thing at a time for mods and refuses a second: here it waits for its turn. A refusal that is about
/// a mod's files stays until they are in order, and offers to import them again.
async function inTurn<Answer>(profileId: string, what: string, act: () => Promise<Answer>): Promise<Answer> {
    const work = () => {
        modWork.value = what;
        return act().finally(() => {
            modWork.value = '';
            modProgress.value = null;
        });
    };
    try {
        return await oneByOne(work);
    } catch (error) {
        const refusal = error as Refusal, {about} = refusal;
        refusal.message = named(refusal.message);
        const mod = profileOf(profileId)?.mods.find(mod => mod.id === about);
        if (mod) {
            const title = titleOf(mod.id);
            if (!refusal.message.includes(title)) refusal.message = `${title}: ${refusal.message}`;
            damages.value = {...damages.value, [about]: {version: mod.version, text: refusal.message}};
            refusal.remedy = {label: `Import ${title}…`, act: () => importArchive(profileId, about)};
        }
        throw refusal;
    }
}

/// Saves all profiles as `change` makes them of those that are there when its turn comes.
export const saveProfiles = (change: (profiles: ModProfile[]) => ModProfile[]) =>
    changes(() => inTurn('', '', async () => {
        const {profiles, revision} = modProfiles.value!;
        try {
            show(await invoke('mod_profiles_save', {profiles: change(profiles), revision}));
        } catch (refusal) {
            await lookAtProfiles();                           // so that the next try goes by what holds now
            throw refusal;
        }
    }));

export const changeProfile = (profileId: string, change: Partial<ModProfile>) =>
    saveProfiles(profiles => profiles.map(one => (one.id === profileId ? {...one, ...change} : one)));

export const changeMods = (profileId: string, change: (mods: ModChoice[]) => ModChoice[]) => saveProfiles(profiles =>
    profiles.map(one => (one.id === profileId ? {...one, mods: change(one.mods)} : one)));

export const changeMod = (profileId: string, modId: string, change: (mod: ModChoice) => Partial<ModChoice>) =>
    changeMods(profileId, mods => mods.map(mod => (mod.id === modId ? {...mod, ...change(mod)} : mod)));

/// With all the plugins that it has.
export const chooseVersion = (profileId: string, modId: string, version: string) =>
    changeMod(profileId, modId, () => ({version, plugins: undefined}));

/// Where it stands, which says whose files it replaces, or else at the end.
export const enableMod = (profileId: string, modId: string) => changeMods(profileId, mods =>
    (mods.some(mod => mod.id === modId) ? mods.map(mod => (mod.id === modId ? {...mod, enabled: true} : mod))
        : [...mods, newChoice(modId)]));

/// One that has gone meanwhile stays away.
export const moveMod = (profileId: string, modId: string, to: number) => changeMods(profileId, mods => {
    const others = mods.filter(mod => mod.id !== modId), moved = mods.filter(mod => mod.id === modId);
    return [...others.slice(0, to), ...moved, ...others.slice(to)];
});

/// A profile's id names its folder, where the game's saves are: none is ever used twice.
export function newProfile(name: string, mods: ModChoice[] = []): ModProfile {
    const words = name.toLowerCase().replace(/[^a-z0-9]+/g, '-').slice(0, 40).replace(/^-|-$/g, '');
    return {id: `${words || 'profile'}-${Date.now().toString(36)}`, name, gameId: openmw, mods};
}

export const chooseGameData = (profileId: string) => changes(() => inTurn(profileId, '', async () =>
    show(await invoke('mod_profile_choose_data', {profileId}))));

export const checkFiles = (profileId: string) => inTurn(profileId, 'Checking every file', async () => {
    show(await invoke('mod_profile_verify_files', {profileId}));
    setRight(...profileOf(profileId)!.mods.map(({id}) => id));
});

/// Once an import is whole: no mod can be added while the game runs.
export const playProfile = (profileId: string) => changes(() =>
    inTurn(profileId, 'Checking every file, then starting OpenMW', () =>
        started(openmw, () => invoke('mod_profile_launch', {profileId}))));

/// The archive of which the player chooses parts now.
export const planToChoose = signal<ImportPlan | null>(null);

/// Whether the mod was made of another archive, or of parts that nobody knows any more.
export const isOther = ({profileId, modId, taken}: ImportPlan) =>
    !taken && !!profileOf(profileId)?.mods.some(mod => mod.id === modId && mod.version);

/// Lets the player choose, and ends when he has taken something or given the archive up.
const choose = (plan: ImportPlan) => new Promise<void>(isOver => {
    planToChoose.value = plan;
    const stop = planToChoose.subscribe(now => {
        if (now) return;
        stop();
        isOver();
    });
});

/// For an import that was left.
export const goOnWithImport = (plan: ImportPlan) => importing(() => choose(plan));

/// For one that a change to any profile has overtaken.
export async function importAgain({token, profileId, modId}: ImportPlan) {
    await dropImport(token);
    await importArchive(profileId, modId ?? undefined);
}

/// Takes an archive apart. One that offers nothing to choose is imported at once, unless it may be the wrong one.
export const importArchive = (profileId: string, modId?: string) => importing(async () => {
    const plan = await inTurn(profileId, modId ? `Importing the archive of ${titleOf(modId)}` : 'Importing the archive',
        () => invoke('mod_profile_prepare_import', {profileId, modId}));
    if (!plan) return;
    const isPlain = plan.components.length === 1 && plan.warnings.length === 1 && !isOther(plan);
    if (!isPlain) return choose(plan);
    try {
        await finishImport(plan, [plan.components[0].id]);
    } catch (refusal) {
        await dropImport(plan.token);
        throw refusal;
    }
});

/// Somebody else changed a profile: another window, or another program.
const isOutdated = (refusal: Refusal) => refusal.code === 'outdated_plan';

/// Imports an archive as another mod, which takes the old one's place.
async function importInPlaceOf(profileId: string, modId: string) {
    const before = profileOf(profileId)!.mods;
    await importArchive(profileId);
    const [added] = profileOf(profileId)!.mods.filter(({id}) => !before.some(mod => mod.id === id));
    if (added)
        await changeMods(profileId, mods => mods.filter(mod => mod.id !== added.id)
            .map(mod => (mod.id === modId ? added : mod)));
}

export async function finishImport({profileId, modId, token, title}: ImportPlan, components: string[]) {
    try {
        await inTurn(profileId, 'Putting the files in place', async () =>
            show(await invoke('mod_profile_finish_import', {profileId, modId, token, components})));
    } catch (error) {
        const refusal = error as Refusal;
        if (isOutdated(refusal)) {
            if (planToChoose.peek()?.token === token) closeDialog();     // else it is about something else
            await dropImport(token);
            const again = () => importArchive(profileId, modId ?? undefined);
            refusal.remedy = {label: 'Choose the archive again…', act: again};
        }
        if (refusal.code === 'too_many_versions' && modId) {
            const asAnother = () => {
                closeDialog();
                return importInPlaceOf(profileId, modId);
            };
            refusal.remedy = {label: 'Import it as a new mod…', act: asAnother};
        }
        throw refusal;
    }
    if (modId) setRight(modId);
    tell(`${modId ? titleOf(modId) : title} was imported.`);
}

export const dropImport = (token: string) => inTurn('', 'Cleaning up', async () => {
    await invoke('mod_profile_cancel_import', {token});
    await lookAtProfiles();
});
