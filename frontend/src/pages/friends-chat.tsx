import {render} from 'preact';
import {Conversation} from '../chat/conversation';
import {People} from '../chat/people';
import {close, shareGames} from '../chat/sharing';
import {chosen, follow, personOf, refusal, unreached} from '../chat/talk';
import {listen} from '../core/api';
import '../core/keyboard';
import {account, refreshAccount} from '../core/state';
import {WindowBar} from '../frame/window-bar';
import {loadProjects} from '../library/catalogue';
import {Empty} from '../parts/controls';
import {confirm, Dialog} from '../parts/dialog';
import {Hint} from '../parts/hint';
import '../parts/links';
import {Refusal} from '../parts/refusal';
import './friends-chat.css';

/// What was written is not lost by accident.
async function closeWindow() {
    const handle = unreached.value;
    if (!handle) return close();
    const name = personOf.value.get(handle)?.name ?? handle;
    confirm('Close Friends & Chat', `What you wrote to ${name} is not sent yet.`, 'Close', close);
}

function Talk() {
    return (
        <>
            {refusal.value && <p class="warning" role="status">{refusal}</p>}
            <div class={`talk ${chosen.value ? 'with-somebody' : ''}`}>
                <People />
                <Conversation />
            </div>
        </>
    );
}

function App() {
    const phase = account.value?.phase;
    return (
        <>
            <WindowBar close={closeWindow}><strong>Friends & Chat</strong></WindowBar>
            <div class="room">
                {phase === 'signed-in' ? <Talk />
                    : phase && phase !== 'checking' && <Empty title="Sign in to Tolvu to see your friends" />}
            </div>
            <Dialog />
            <Refusal />
            <Hint />
        </>
    );
}

void refreshAccount();
listen('tolvu-native-account', refreshAccount);
listen('close-requested', closeWindow);
void loadProjects();
follow();
shareGames();
render(<App />, document.body);
