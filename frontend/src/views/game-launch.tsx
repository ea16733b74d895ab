import {useSignal, type Signal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {invoke} from '../core/api';
import type {LaunchProfile, LaunchProfileChange, LaunchProfiles} from '../core/records';
import type {Game} from '../library/games';
import {Button} from '../parts/button';
import {Setting, Text} from '../parts/controls';
import {ask, closeDialog} from '../parts/dialog';

function ProfileForm({old, save}: {old?: LaunchProfile; save: (change: LaunchProfileChange) => Promise<void>}) {
    const name = useSignal(old?.name ?? ''), words = useSignal(old?.arguments ?? '');
    const folder = useSignal(old?.workingDirectory ?? null);
    const pick = async () => {
        folder.value = await invoke('choose_launch_profile_folder') ?? folder.value;
    };
    const keep = async () => {
        await save({
            action: 'save', id: old?.id, name: name.value, arguments: words.value, workingDirectory: folder.value,
        });
        closeDialog();
    };
    return (
        <form onSubmit={event => event.preventDefault()}>
            <label class="field">
                Name
                <input type="text" autofocus value={name} onInput={event => (name.value = event.currentTarget.value)} />
            </label>
            <label class="field">
                Arguments
                <input type="text" value={words} spellcheck={false}
                    onInput={event => (words.value = event.currentTarget.value)} />
            </label>
            <div class="field">
                Working folder
                <div class="path">
                    <span>{folder.value ?? 'None'}</span>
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

function Profiles({gameId, view}: {gameId: string; view: Signal<LaunchProfiles>}) {
    const {selected, profiles, binding} = view.value;
    const change = async (change: LaunchProfileChange) => {
        view.value = await invoke('change_game_launch_profile', {gameId, expected: binding, change});
    };
    const edit = (old?: LaunchProfile) =>
        ask(old ? 'Edit profile' : 'New profile', <ProfileForm old={old} save={change} />);
    const usual = {id: null, name: 'Default', arguments: view.value.defaultArguments, needsReview: false};
    return (
        <section>
            <h2>
                Profiles
                <Button kind="quiet" icon="plus" onClick={() => edit()}>New profile</Button>
            </h2>
            <ul class="profiles">
                {[usual, ...profiles].map(profile => (
                    <li key={profile.id}>
                        <Button kind={selected === profile.id ? 'primary' : 'plain'}
                            aria-pressed={selected === profile.id}
                            act={() => change({action: 'select', id: profile.id})}>{profile.name}</Button>
                        <code>{profile.arguments || 'no arguments'}</code>
                        {profile.needsReview && (
                            <small class="reason">Made for another version. Look it over and save it.</small>
                        )}
                        {profile.id && (
                            <span class="buttons">
                                <Button kind="quiet" onClick={() => edit(profile as LaunchProfile)}>Edit</Button>
                                <Button kind="quiet" icon="trash" aria-label={`Remove ${profile.name}`} title="Remove"
                                    act={() => change({action: 'remove', id: profile.id!})} />
                            </span>
                        )}
                    </li>
                ))}
            </ul>
        </section>
    );
}

export function GameLaunch({game}: {game: Game}) {
    const {id} = game, entry = game.entry!;
    const view = useSignal<LaunchProfiles | null>(null), refusal = useSignal('');
    const words = view.value?.defaultArguments ?? entry.arguments.join(' ');
    useEffect(() => {
        invoke('game_launch_profiles', {gameId: id})
            .then(profiles => (view.value = profiles), error => (refusal.value = error.message));
    }, [id, entry]);
    const save = (what: {arguments?: string; version?: string}) =>
        invoke('save_launch_options', {gameId: id, arguments: words, version: entry.versionLabel, ...what});
    const folder = (reset: boolean) => () => invoke('choose_working_directory', {gameId: id, reset});
    return (
        <div class="settings wide">
            <Setting label="Arguments" hint="Put quotation marks around one with blanks in it.">
                <Text label="Arguments" value={words} change={text => save({arguments: text})} />
            </Setting>
            <Setting label="Version label" hint="Shown beside the game; for copies of your own.">
                <Text label="Version label" limit={80} value={entry.versionLabel}
                    change={text => save({version: text})} />
            </Setting>
            <div class="setting">
                <span>
                    Working folder
                    <small>{entry.workingDirectory ?? 'The folder of its program'}</small>
                </span>
                <span class="buttons">
                    <Button icon="folder" act={folder(false)}>Choose…</Button>
                    {entry.workingDirectory && <Button kind="quiet" act={folder(true)}>Reset</Button>}
                </span>
            </div>
            {view.value ? <Profiles gameId={id} view={view as Signal<LaunchProfiles>} />
                : refusal.value && <p class="reason" role="alert">{refusal}</p>}
        </div>
    );
}
