import {stopTelling} from '../chat/sharing';
import {invoke} from '../core/api';
import {briefly} from '../core/briefly';
import {lossesBy} from '../core/long-work';
import {go} from '../core/route';
import {account, isOffline} from '../core/state';
import {joined} from '../core/words';
import {forgetZip} from '../marketplace/builds';
import {stopAllWork} from '../marketplace/previews';
import {confirm} from '../parts/dialog';
import {textsLost} from './quit';
import {noteSignOut} from './sign-in';

async function endSession() {
    noteSignOut();
    // Friends would see a game that goes on, and the next one's builds and previews would wait for this one's.
    await briefly(Promise.allSettled([stopTelling(), forgetZip(), stopAllWork()]));
    account.value = await invoke('native_auth_sign_out');
    go('/');                                                  // the next one may be somebody else
}

/// Offline the player cannot come back.
const wayBack = () => (isOffline.value || account.value?.phase === 'offline')
    && 'Signing in again needs the network. Until then no game can be played from here.';

/// Asks first when something would be lost.
export async function signOut() {
    const texts = await textsLost(), losses = joined('\n', wayBack(), lossesBy('session'), texts);
    if (!losses) return endSession();
    confirm('Sign out', losses, 'Sign out', endSession);
}
