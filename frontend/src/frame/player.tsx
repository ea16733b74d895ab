import {invoke} from '../core/api';
import {account} from '../core/state';
import {Button} from '../parts/button';
import {Menu} from '../parts/menu';
import {signOut} from '../views/sign-in';

/// The player's name, and behind it what concerns the player rather than a game.
export function Player() {
    const name = account.value?.displayName ?? 'Account';
    return (
        <Menu label="Your account" icon="person" shown={name}>
            <a class="button" href="#/settings">Settings</a>
            <Button act={() => invoke('open_privacy')}>Privacy notice</Button>
            <hr />
            <Button act={signOut}>Sign out</Button>
        </Menu>
    );
}
