import {close, isSharing, share, shareGames} from '../chat/sharing';
import {follow} from '../chat/talk';
import {TalkRoom} from '../chat/talk-room';
import {listen} from '../core/api';
import {account, refreshAccount} from '../core/state';
import {WindowBar} from '../frame/window-bar';
import {loadProjects} from '../library/catalogue';
import '../parts/afloat.css';
import {Empty, Setting, Switch} from '../parts/controls';
import {openPage} from '../parts/open-page';
import './friends-chat.css';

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
            <WindowBar close={close}><strong>Friends & Chat</strong></WindowBar>
            <div class="room">
                {phase === 'signed-in' ? <Talk />
                    : phase && phase !== 'checking' && <Empty title={phase === 'offline'
                        ? 'Your friends show once you are online' : 'Sign in to Tolvu to see your friends'} />}
            </div>
        </>
    );
}

void refreshAccount();
listen('tolvu-native-account', refreshAccount);
listen('close-requested', close);
void loadProjects();
follow();
shareGames();
openPage(App);
