import {cancelSignIn, signIn} from '../../core/sign-in';
import {account, saveSettings, settings} from '../../core/state';
import {Button} from '../../parts/button';
import {Row, Setting, Switch} from '../../parts/controls';
import {CopyAddress} from '../../session/sign-in';
import {signOut} from '../../session/sign-out';

/// Who plays here, and for how long the launcher knows them.
function Player() {
    const {displayName, remembered, pending, error} = account.value!;
    const known = error ?? `Signed in ${remembered ? 'on this PC' : 'until you close Tolvu, for 8 hours at most'}. `
        + 'Whoever signs in here sees this library, with its notes and play times.';
    return (
        <Row label={displayName} hint={pending ? 'Finish in your browser.' : known}>
            <span class="buttons">
                {pending ? <><CopyAddress /><Button act={cancelSignIn}>Cancel</Button></>
                    : !remembered && <Button act={() => signIn(true)}>Remember me</Button>}
                <Button act={signOut}>Sign out</Button>
            </span>
        </Row>
    );
}

/// How long games can be played without a network.
const playable = (isRemembered: boolean) => `Installed games can be played${isRemembered ? '.'
    : ' until your sign-in ends. To play for longer, choose “Remember me” first.'}`;

export function AccountSettings() {
    const now = settings.value!;
    return (
        <section class="settings">
            <h2>Account</h2>
            <Player />
            <Setting label="Offline mode"
                hint={`The launcher fetches nothing from the network. ${playable(account.value!.remembered)}`}>
                <Switch isOn={now.offline} change={offline => saveSettings({offline})} />
            </Setting>
        </section>
    );
}
