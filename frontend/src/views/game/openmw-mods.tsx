import type {ComponentChildren} from 'preact';
import {invoke} from '../../core/api';
import type {ImportPlan, ModChoice, ModProfile} from '../../core/records';
import {ago, count, joined} from '../../core/words';
import {AtRest} from '../../game-parts/at-rest';
import {reviewedMods} from '../../library/mods';
import {
    changeMod, changeMods, chooseVersion, damageOf, dropImport, goOnWithImport, importAgain, importArchive, modProfiles,
    modWork, moveMod, named, newChoice, openmw, planToChoose, titleOf,
} from '../../library/openmw';
import {Button} from '../../parts/button';
import {Row, Tick} from '../../parts/controls';
import {FileList} from '../../parts/file-list';
import {Menu} from '../../parts/menu';
import {MoveButtons} from '../../parts/move-buttons';
import './openmw-mods.css';

/// What changes a profile, which has to wait while it is played.
export const Held = ({children}: {children: ComponentChildren}) => <AtRest gameId={openmw}>{children}</AtRest>;

interface ModProps {
    profile: ModProfile;
    mod: ModChoice;
}

/// What is here of a mod: its package, and the files of the version that the profile has.
function filesOf({id, version}: ModChoice) {
    const known = modProfiles.value!.packages.find(one => one.id === id);
    return {known, used: known?.versions.find(one => one.version === version)};
}

const openPage = ({id}: ModChoice) => () => invoke('open_mod_source', {modId: id, evidence: false});
const isReviewed = ({id}: ModChoice) => reviewedMods.value.some(one => one.id === id);

/// Turns it on and off, and says where its files are from and what is wrong with them.
function ModTick({profile: {id}, mod}: ModProps) {
    const {known, used} = filesOf(mod), damage = damageOf(mod);
    const {mod: asking, issues} = modProfiles.value!.reviews[id] ?? {};
    return (
        <Tick isOn={mod.enabled} change={enabled => changeMod(id, mod.id, () => ({enabled}))}>
            {titleOf(mod.id)}
            <small>
                {used ? joined(' · ', known!.version !== mod.version && 'earlier files',
                    used.plugins.length === 1 && used.plugins[0])
                    : known ? 'Its files are here already, from another profile.'
                    : 'Get its archive from its page, then import it here.'}
            </small>
            {used && (damage || asking === mod.id) && (
                <small class="reason">{damage ? 'Has changed or is damaged.' : named(issues![0])}</small>
            )}
        </Tick>
    );
}

/// For files that are not here, or not as they should be.
function FilesToGet({profile: {id}, mod}: ModProps) {
    const {known, used} = filesOf(mod);
    return (!used || damageOf(mod)) && (
        <span class="buttons">
            {(used || !known) && isReviewed(mod) && <Button icon="external" act={openPage(mod)}>Its page</Button>}
            <Held>
                {!used && known && (
                    <Button icon="check" act={() => chooseVersion(id, mod.id, known.version)}>Use them</Button>
                )}
                <Button icon="folder" act={() => importArchive(id, mod.id)}>
                    {used ? 'Import again…' : 'Import…'}
                </Button>
            </Held>
        </span>
    );
}

function ModMenu({profile: {id}, mod}: ModProps) {
    const {known, used} = filesOf(mod);
    const others = known?.versions.filter(one => one.version !== mod.version) ?? [];
    return (
        <Menu label={`More for ${titleOf(mod.id)}`} icon="more">
            {used && isReviewed(mod) && <Button act={openPage(mod)}>Open its page</Button>}
            <Held>
                {used && <Button act={() => importArchive(id, mod.id)}>Import its archive again…</Button>}
                {others.map(({version, title, importedAt}) => (
                    <Button key={version} act={() => chooseVersion(id, mod.id, version)}>
                        Use {title}{importedAt && `, imported ${ago(importedAt)}`}
                    </Button>
                ))}
                <Button act={() => changeMods(id, mods => mods.filter(one => one.id !== mod.id))}>
                    Remove from this profile
                </Button>
            </Held>
        </Menu>
    );
}

/// Which of its plugins the game loads. Who leaves none out has all, also those of a later version.
function Plugins({profile: {id}, mod}: ModProps) {
    const all = filesOf(mod).used?.plugins ?? [];
    const uses = ({plugins}: ModChoice, one: string) => plugins?.includes(one) ?? true;
    const use = (plugin: string) => (isOn: boolean) => changeMod(id, mod.id, now => {
        const plugins = all.filter(one => (one === plugin ? isOn : uses(now, one)));
        return {plugins: plugins.length < all.length ? plugins : undefined};
    });
    return all.length > 1 && (
        <div class="plugins">
            <Held>
                {all.map(plugin => (
                    <Tick key={plugin} isOn={uses(mod, plugin)} change={use(plugin)}>{plugin}</Tick>
                ))}
            </Held>
        </div>
    );
}

function ModRow({at, ...shown}: ModProps & {at: number}) {
    const {profile: {id, mods}, mod} = shown;
    return (
        <li class={mod.enabled ? '' : 'off'}>
            <b>{at + 1}</b>
            <Held><ModTick {...shown} /></Held>
            <FilesToGet {...shown} />
            <span>
                <Held>
                    <MoveButtons title={titleOf(mod.id)} at={at} last={mods.length - 1}
                        move={to => moveMod(id, mod.id, to)} />
                </Held>
                <ModMenu {...shown} />
            </span>
            <Plugins {...shown} />
        </li>
    );
}

export function Mods({profile}: {profile: ModProfile}) {
    const {id, mods} = profile, {pendingImports, profiles, revision} = modProfiles.value!;
    const isElsewhere = (plan: ImportPlan | null) =>
        plan?.profileId !== id && profiles.some(one => one.id === plan?.profileId);
    const left = pendingImports.filter(({token, plan}) =>
        token !== planToChoose.value?.token && !isElsewhere(plan) && !modWork.value);
    return (
        <section class="profile-mods">
            <h2>
                Its mods
                <Held><Button icon="plus" act={() => importArchive(id)}>Add from an archive…</Button></Held>
            </h2>
            {left.map(({token, plan, revision: begun}) => (
                <Row key={token} label={plan?.title ?? 'An archive'} hint="Its import was not finished.">
                    <span class="buttons">
                        <Held>
                            {plan?.profileId === id && (begun === revision
                                ? <Button act={() => goOnWithImport(plan)}>Go on…</Button>
                                : <Button act={() => importAgain(plan)}>Choose it again…</Button>)}
                        </Held>
                        <Button act={() => dropImport(token)}>Give it up</Button>
                    </span>
                </Row>
            ))}
            {mods.length > 1 && <p class="soft">Where two bring the same file, the lower one’s is used.</p>}
            {mods.length ? (
                <ol>{mods.map((mod, at) => <ModRow key={mod.id} profile={profile} mod={mod} at={at} />)}</ol>
            ) : (
                <p class="soft">
                    Download a mod’s ZIP or 7z archive in your browser, then add it here. The list beside this has
                    a few to begin with.
                </p>
            )}
        </section>
    );
}

/// "textures/rock.dds: Stones overrides Walls", by the mods.
function byMods(overrides: string[]): [string, string[]][] {
    const all = new Map<string, string[]>();
    for (const one of overrides) {
        const at = one.indexOf(': '), file = one.slice(0, at), mods = one.slice(at + 2);
        if (!all.get(mods)?.push(file)) all.set(mods, [file]);
    }
    return [...all];
}

export function Replaced({profile}: {profile: ModProfile}) {
    const overrides = modProfiles.value!.reviews[profile.id]?.overrides ?? [];
    return overrides.length > 0 && (
        <section>
            <h2>Replaced files</h2>
            {byMods(overrides).map(([mods, files]) => (
                <FileList key={mods} title={<>{mods} <small>{count(files.length, 'file')}</small></>} files={files} />
            ))}
        </section>
    );
}

export function MoreMods({profile: {id, mods}}: {profile: ModProfile}) {
    const {packages} = modProfiles.value!, isMissing = (one: {id: string}) => !mods.some(({id}) => id === one.id);
    const imported = packages.filter(isMissing);
    const others = reviewedMods.value.filter(mod => mod.game === openmw && isMissing(mod)
        && !packages.some(({id}) => id === mod.id));
    const add = (...ids: string[]) => () =>
        changeMods(id, mods => [...mods, ...ids.filter(id => isMissing({id})).map(newChoice)]);
    return (
        <>
            {imported.length > 0 && (
                <section class="more-mods">
                    <h2>Imported already</h2>
                    <ul>
                        {imported.map(({id}) => (
                            <li key={id}>
                                <div>{titleOf(id)}</div>
                                <Button icon="plus" aria-label={`Add ${titleOf(id)}`} title="Add" act={add(id)} />
                            </li>
                        ))}
                    </ul>
                </section>
            )}
            {others.length > 0 && (
                <section class="more-mods">
                    <h2>Good to begin with</h2>
                    <ul>
                        {others.map(({id, title, author, text, needs}) => (
                            <li key={id}>
                                <div>
                                    <strong>{title}</strong>
                                    <small>by {author}</small>
                                    <p class="soft">{text}</p>
                                </div>
                                <Button icon="plus" aria-label={`Add ${title}`} title="Add" act={add(...needs, id)} />
                            </li>
                        ))}
                    </ul>
                </section>
            )}
        </>
    );
}
