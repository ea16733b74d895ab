import {signal, useSignal} from '@preact/signals';
import {useAnswer} from '../../core/answer';
import type {ModChoice, ModProfile} from '../../core/records';
import {count} from '../../core/words';
import {GreyUntil} from '../../game-parts/at-rest';
import {isInUse} from '../../library/game-work';
import type {Game} from '../../library/games';
import {
    changeMod, changeProfile, checkFiles, chooseGameData, chooseVersion, damageIn, enableMod, importArchive,
    isImporting, issueOf, lookAtProfiles, modProfiles, modProgress, modShare, modWork, named, newProfile, openmw,
    playProfile, saveProfiles, stopModWork, titleOf, versionHint, type Issue,
} from '../../library/openmw';
import {importProgram, saveLaunchOptions} from '../../library/play';
import {Button} from '../../parts/button';
import {Empty, Field, Progress, Row, Select} from '../../parts/controls';
import {ask, closeDialog, confirm, thenClose} from '../../parts/dialog';
import {Icon} from '../../parts/icon';
import {Menu} from '../../parts/menu';
import {tell} from '../../parts/toast';
import {Text} from '../../parts/typed-fields';
import {ImportChoice} from './openmw-import';
import {Held, Mods, MoreMods, Replaced} from './openmw-mods';
import './openmw-profiles.css';

const chosen = signal('');

function NameForm({name: old, word, save}: {name: string; word: string; save: (name: string) => Promise<unknown>}) {
    const name = useSignal(old);
    const keep = thenClose(() => save(name.value.trim()));
    return (
        <form onSubmit={event => event.preventDefault()}>
            <Field label="Name" text={name} maxLength={80} autofocus />
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" type="submit" disabled={!name.value.trim()} act={keep}>{word}</Button>
            </footer>
        </form>
    );
}

const make = (mods?: ModChoice[]) => async (name: string) => {
    const profile = newProfile(name, mods);
    await saveProfiles(profiles => [...profiles, profile]);
    chosen.value = profile.id;
};

const askForNew = () => ask('New profile', <NameForm name="" word="Make it" save={make()} />);

function ProfileMenu({profile: {id, name, mods}}: {profile: ModProfile}) {
    const rename = () => ask('Rename profile', (
        <NameForm name={name} word="Save" save={name => changeProfile(id, {name})} />));
    const copy = () => ask('Copy profile', <NameForm name={`${name} 2`} word="Copy" save={make(mods)} />);
    const remove = () => confirm(`Remove ${name}?`,
        'The profile leaves this list. Its saves stay on this PC, and its mods stay for other profiles.', 'Remove',
        () => saveProfiles(profiles => profiles.filter(profile => profile.id !== id)));
    const check = async () => {
        await checkFiles(id);
        tell(`Every file of ${name} is as it was imported.`);
    };
    return (
        <Menu label={`More for ${name}`} icon="more">
            <Button act={check}>Check its files</Button>
            <Button onClick={rename} disabled={isImporting.value}>Rename…</Button>
            <Button onClick={copy} disabled={isImporting.value}>Copy…</Button>
            <Button onClick={remove} disabled={isImporting.value}>Remove…</Button>
            <Button onClick={askForNew} disabled={isImporting.value}>New profile…</Button>
        </Menu>
    );
}

/// What keeps a profile from being played, with the way out of it.
function WayOut({id, issue: {text, lacksGame, unfetched, here, needed, lacking}}: {id: string; issue: Issue}) {
    return (
        <p class="issue" role="alert">
            <span>{named(text)}</span>
            {lacksGame && <Button icon="folder" act={() => chooseGameData(id)}>Choose the folder…</Button>}
            {unfetched && (here ? (
                <Button icon="check" act={() => chooseVersion(id, unfetched, here)}>Use the files that are here</Button>
            ) : (
                <Button icon="folder" act={() => importArchive(id, unfetched)}>Import its archive…</Button>
            ))}
            {needed && <Button act={() => enableMod(id, needed)}>Enable {titleOf(needed)}</Button>}
            {lacking && (
                <Button act={() => changeMod(id, lacking, () => ({enabled: false}))}>
                    Switch off {titleOf(lacking)}
                </Button>
            )}
        </p>
    );
}

/// Where the profile stands: one thing at a time, what goes on before what is to be done.
function Standing({game, profile}: {game: Game; profile: ModProfile}) {
    const issue = issueOf(profile) ?? damageIn(profile);
    const mods = count(profile.mods.filter(mod => mod.enabled).length, 'mod');
    if (modWork.value) {
        return (
            <div class="profile-standing" role="status">
                <Progress label={modWork.value} share={modShare.value} />
                <span class="profile-work">
                    <small>{modWork.value}…</small>
                    {modProgress.value && <Button kind="quiet" act={stopModWork}>Cancel</Button>}
                </span>
            </div>
        );
    }
    if (issue) return <Held><WayOut id={profile.id} issue={issue} /></Held>;
    const lack = engineLack(game);
    if (!lack && game.entry!.arguments.length) {
        return (
            <p class="issue">
                <span>Profiles are played without arguments of your own.</span>
                <a class="button plain" href={`#/game/${openmw}/launch`}>Clear them in Launch options</a>
            </p>
        );
    }
    return (
        <div class="profile-standing">
            <small class={lack ? 'news' : 'good'}>
                {lack ?? `Ready, with ${mods}. Its saves and settings are its own.`}
            </small>
        </div>
    );
}

function ProfileHead({game, profile}: {game: Game; profile: ModProfile}) {
    const {id, name} = profile, {profiles} = modProfiles.value!, issue = issueOf(profile);
    return (
        <section>
            <div class="buttons">
                {profiles.length > 1 ? (
                    <Select label="Profile" value={id} change={id => (chosen.value = id)}
                        options={profiles.map(({id, name}) => [id, name] as const)} />
                ) : <strong class="profile-name">{name}</strong>}
                <Button kind="primary" icon="play" disabled={!!issue || isInUse(openmw)}
                    act={() => playProfile(id)}>
                    Play this profile
                </Button>
                <Held><ProfileMenu profile={profile} /></Held>
            </div>
            <Standing game={game} profile={profile} />
        </section>
    );
}

/// What the core will miss when it is to start the engine. It reads versions such as "0.49.0" only.
function engineLack({entry}: Game): string | undefined {
    if (!entry) return 'OpenMW itself is still to come: see “What it needs”.';
    if (!/\/openmw(\.exe)?$/i.test(entry.executable))
        return 'The program that you added is not OpenMW itself: choose openmw.exe under “What it needs”.';
    const [, major, minor] = entry.versionLabel.match(/^v*(\d+)\.(\d+)\.\d+$/) ?? [];
    if (!major) return 'Tell which version of OpenMW you have, under “What it needs”.';
    return +major || +minor >= 48 ? undefined : 'Mods need OpenMW 0.48 or later.';
}

function Needs({game, profile}: {game: Game; profile: ModProfile}) {
    const lacksData = !!issueOf(profile)?.lacksGame;
    const {entry} = game;
    return (
        <section class="settings profile-needs">
            <h2>What it needs</h2>
            <Row label={<><Mark isDone={!lacksData} />Morrowind</>}
                hint="The folder “Data Files” of your copy">
                <Button icon="folder" act={() => chooseGameData(profile.id)}>
                    {lacksData ? 'Choose…' : 'Change…'}
                </Button>
            </Row>
            <Row label={<><Mark isDone={!engineLack(game)} />OpenMW 0.48 or later</>}
                hint={entry ? versionHint : 'Install it from its own page, then add openmw.exe.'}>
                {entry && (
                    <Text label="Version of OpenMW" placeholder="Version" limit={80} value={entry.versionLabel}
                        change={version => saveLaunchOptions(openmw, {version})} />
                )}
                <Button icon="folder" aria-label={entry && 'Choose another openmw.exe'}
                    act={() => importProgram(openmw)}>
                    {!entry && 'Add it…'}
                </Button>
            </Row>
        </section>
    );
}

const Mark = ({isDone}: {isDone: boolean}) => <span class={isDone ? 'mark good' : 'mark news'}>
    <Icon name={isDone ? 'check' : 'forward'} />
</span>;

/// The tab "Mods" of OpenMW.
export function OpenmwProfiles({game}: {game: Game}) {
    const {refusal} = useAnswer(lookAtProfiles, []);
    if (!modProfiles.value) return refusal.value ? <p role="alert" class="reason">{refusal}</p> : null;
    const {profiles} = modProfiles.value;
    const profile = profiles.find(({id}) => id === chosen.value) ?? profiles[0];
    if (!profile) {
        return (
            <Empty title="Morrowind as you like it">
                <p>
                    A profile is a set of mods with saves and settings of its own. Make one, add mods, and play: your
                    game and your other profiles stay as they are.
                </p>
                <GreyUntil gameId={openmw} />
                <Button kind="primary" icon="plus" act={() => make()('My Morrowind')} disabled={isInUse(openmw)}>
                    Make a profile
                </Button>
            </Empty>
        );
    }
    return (
        <div class="columns openmw-profiles">
            <ImportChoice />
            <div>
                <GreyUntil gameId={openmw} />
                <ProfileHead game={game} profile={profile} />
                <Mods profile={profile} />
            </div>
            <div>
                <Held><Needs game={game} profile={profile} /></Held>
                <Replaced profile={profile} />
                <Held><MoreMods profile={profile} /></Held>
            </div>
        </div>
    );
}
