import {close, isSharing, share, shareGames} from '../chat/sharing';
import {follow, personOf, unreached} from '../chat/talk';
import {TalkRoom} from '../chat/talk-room';
import {listen} from '../core/api';
import {account, refreshAccount} from '../core/state';
import {WindowBar} from '../frame/window-bar';
import {loadProjects} from '../library/catalogue';
import {Empty, Setting, Switch} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {openPage} from '../parts/open-page';
import './friends-chat.css';

/// What was written is not lost by accident.
async function closeWindow() {
    const handle = unreached.value;
    if (!handle) return close();
    const name = personOf.value.get(handle)?.name ?? handle;
    confirm('Close Friends & Chat', `What you wrote to ${name} is not sent yet.`, 'Close', close);
}

const Talk = () => (
    <TalkRoom>
        <Setting label="Share what I play" hint="While this is open">
            <Switch isOn={isSharing.value} change={share} />
        </Setting>
    </TalkRoom>
);

function App() {
    const phase = account.value?.phase;
    return (
        <>
            <WindowBar close={closeWindow}><strong>Friends & Chat</strong></WindowBar>
            <div class="room">
                {phase === 'signed-in' ? <Talk />
                    : phase && phase !== 'checking' && <Empty title="Sign in to Tolvu to see your friends" />}
            </div>
        </>
    );
}

void refreshAccount();
listen('tolvu-native-account', refreshAccount);
listen('close-requested', closeWindow);
void loadProjects();
follow();
shareGames();
openPage(App);
