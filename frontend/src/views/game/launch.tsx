import {useSignal} from '@preact/signals';
import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import type {LaunchProfile, LaunchProfileChange, LaunchProfiles} from '../../core/records';
import {path} from '../../core/words';
import {AtRest, GreyUntil} from '../../game-parts/at-rest';
import type {Game} from '../../library/games';
import {openmw, versionHint} from '../../library/openmw';
import {play, saveLaunchOptions, type LaunchOptions} from '../../library/play';
import {Button} from '../../parts/button';
import {Field, Row, Select, Setting} from '../../parts/controls';
import {ask, closeDialog, thenClose} from '../../parts/dialog';
import {Text} from '../../parts/typed-fields';
import {GameLanguage} from './openttd-language';
import {GamePicture} from './picture';
import './launch.css';

function ProfileForm({old, save}: {old?: LaunchProfile; save: (change: LaunchProfileChange) => Promise<unknown>}) {
    const name = useSignal(old?.name ?? ''), words = useSignal(old?.arguments ?? '');
    const folder = useSignal(old?.workingDirectory ?? null);
    const pick = async () => {
        folder.value = await invoke('choose_launch_profile_folder') ?? folder.value;
    };
    const keep = thenClose(() => save({
        action: 'save', id: old?.id, name: name.value, arguments: words.value, workingDirectory: folder.value,
    }));
    return (
        <form onSubmit={event => event.preventDefault()}>
            <Field label="Name" text={name} autofocus />
            <Field label="Arguments" text={words} spellcheck={false} />
            <div class="field">
                Working folder
                <div class="path">
                    <span>{path(folder.value ?? 'None')}</span>
                    <Button icon="folder" act={pick}>Choose…</Button>
                    {folder.value && <Button kind="quiet" icon="close" aria-label="No working folder"
                        onClick={() => (folder.value = null)} />}
                </div>
            </div>
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" type="submit" act={keep}>Save</Button>
            </footer>
        </form>
    );
}

interface ProfilesProps {
    gameId: string;
    view: LaunchProfiles;
    look: () => Promise<void>;
}

/// Several ways to start one game. The options above are the one called Default.
function Profiles({gameId, view: {selected, profiles, binding}, look}: ProfilesProps) {
    const change = (change: LaunchProfileChange) =>
        invoke('change_game_launch_profile', {gameId, expected: binding, change}).finally(look);
    const edit = (old?: LaunchProfile) =>
        ask(old ? 'Edit profile' : 'New profile', <ProfileForm old={old} save={change} />);
    return (
        <section class="settings">
            <h2>
                Profiles
                <Button kind="quiet" icon="plus" onClick={() => edit()}>New profile</Button>
            </h2>
            {profiles.length ? (
                <Setting label="Play uses" hint="Default is what stands above.">
                    <Select value={selected ?? ''} change={id => change({action: 'select', id: id || null})}
                        options={[['', 'Default'], ...profiles.map(({id, name}) => [id, name] as const)]} />
                </Setting>
            ) : <p class="soft">Keep other arguments or another folder under a name, and choose what Play uses.</p>}
            {profiles.map(profile => (
                <Row key={profile.id} label={profile.name}
                    hint={profile.needsReview ? 'Made for another version. Look it over and save it.'
                        : profile.arguments || 'No arguments'}>
                    <span class="buttons">
                        <Button onClick={() => edit(profile)}>Edit…</Button>
                        <Button kind="quiet" icon="trash" aria-label={`Remove ${profile.name}`} title="Remove"
                            act={() => change({action: 'remove', id: profile.id})} />
                    </span>
                </Row>
            ))}
        </section>
    );
}

export function GameLaunch({game}: {game: Game}) {
    const {id} = game, {dataPrepared, managed, testingSelected, versionLabel, workingDirectory} = game.entry!;
    const {answer: view, refusal, look} =
        useAnswer(() => invoke('game_launch_profiles', {gameId: id}), [id, game.entry]);
    if (!view.value) return refusal.value && <p class="reason" role="alert">{refusal}</p>;
    const save = (what: LaunchOptions) => saveLaunchOptions(id, what).then(look);
    const folder = (reset: boolean) => () => invoke('choose_working_directory', {gameId: id, reset});
    return (
        <div class="sheet">
            {testingSelected && <p class="soft">These are for Stable. Testing has settings of its own.</p>}
            <GreyUntil gameId={id} />
            <AtRest gameId={id}>
                <section class="settings">
                    <Setting label="Arguments" hint="Put quotation marks around one that has spaces.">
                        <Text label="Arguments" value={view.value.defaultArguments}
                            change={text => save({arguments: text})} />
                    </Setting>
                    {!managed && (
                        <Setting label="Version" hint={id === openmw ? versionHint : 'As you like to call it'}>
                            <Text label="Version" limit={80} value={versionLabel}
                                change={text => save({version: text})} />
                        </Setting>
                    )}
                    <Row label="Working folder" hint={path(workingDirectory ?? 'The folder of its program')}>
                        <span class="buttons">
                            {workingDirectory && <Button kind="quiet" act={folder(true)}>Reset</Button>}
                            <Button icon="folder" act={folder(false)}>Choose…</Button>
                        </span>
                    </Row>
                    {managed && id === 'openttd' && <GameLanguage game={game} profiles={view.value} />}
                    {managed && game.project?.disc && (
                        <Row label="Disc image"
                            hint={dataPrepared ? 'The game has its data' : 'The game lacks its data'}>
                            <Button icon="folder" act={() => play(id, 'prepare_original_data')}>Choose…</Button>
                        </Row>
                    )}
                </section>
                <Profiles gameId={id} view={view.value} look={look} />
            </AtRest>
            <GamePicture key={id} game={game} />
        </div>
    );
}
