import {help} from '../community/areas';
import {unreadIn} from '../community/unread';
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
            <a class="button" href="#/person">Your profile</a>
            <a class="button" href="#/help">Help{!!unreadIn(help) && <small class="news">{unreadIn(help)}</small>}</a>
            <a class="button" href="#/settings">Settings</a>
            <Button act={() => invoke('open_privacy')}>Privacy notice</Button>
            <hr />
            <Button act={signOut}>Sign out</Button>
        </Menu>
    );
}
