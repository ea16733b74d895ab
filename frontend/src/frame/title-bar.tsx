import {isOffline} from '../core/state';
import {Button} from '../parts/button';
import {Icon} from '../parts/icon';
import {closeWindow} from '../session/quit';
import {Bell} from './bell';
import {FriendsButton} from './friends-button';
import {Player} from './player';
import {Search} from './search';
import {WindowBar} from './window-bar';
import './title-bar.css';

/// What is at hand on every page.
export function TitleBar({hasLibrary}: {hasLibrary: boolean}) {
    return (
        <WindowBar close={closeWindow}>
            {hasLibrary && (
                <>
                    <div class="steps">
                        <Button kind="quiet" icon="back" aria-label="Back" onClick={() => history.back()} />
                        <Button kind="quiet" icon="forward" aria-label="Forward" onClick={() => history.forward()} />
                    </div>
                    <Search />
                    {isOffline.value && (
                        <a class="offline-mark" href="#/settings"><Icon name="offline" /> Offline mode</a>
                    )}
                    <div class="title-bar-end">{/* what has news for the player, and last the player */}
                        <Bell />
                        <FriendsButton />
                        <Player />
                    </div>
                </>
            )}
        </WindowBar>
    );
}
