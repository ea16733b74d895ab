import {help, people, type Area} from '../community/areas';
import {unreadIn} from '../community/unread';
import {invoke} from '../core/api';
import {account} from '../core/state';
import {Button} from '../parts/button';
import {Menu} from '../parts/menu';
import {signOut} from '../session/sign-out';

/// How much waits for the player there.
function News({areas}: {areas: Area[]}) {
    const count = unreadIn(...areas);
    return count > 0 && <b class="badge" aria-label={`${count} new`}>{count}</b>;
}

/// The player's name, and behind it what concerns the player rather than a game.
export function Player() {
    const name = account.value?.displayName ?? 'Account';
    return (
        <Menu label="Your account" icon="person"
            shown={<><span dir="auto">{name}</span> <News areas={[people, help]} /></>}>
            <a class="button" href="#/person">Your profile <News areas={[people]} /></a>
            <a class="button" href="#/help">Help <News areas={[help]} /></a>
            <a class="button" href="#/settings">Settings</a>
            <Button act={() => invoke('open_privacy')}>Privacy notice</Button>
            <hr />
            <Button act={signOut}>Sign out</Button>
        </Menu>
    );
}
