import {useSignal} from '@preact/signals';
import type {ToolAccess} from '../core/records';
import type {Game} from '../library/games';
import {connect} from '../library/tools';
import {Button} from '../parts/button';
import {Row} from '../parts/controls';
import {ask, closeDialog} from '../parts/dialog';
import './connect-tool.css';

/// What a tool asks first, and a game tells.
const library = {method: 'library.list'}, panel = {method: 'overlay.set', title: 'Hello', body: 'This is your game.'};

/// In a terminal it works as it stands here.
const firstCall = ({port, token}: ToolAccess, request: object) =>
    `exec 3<>/dev/tcp/127.0.0.1/${port}; echo '${JSON.stringify({token, ...request})}' >&3; cat <&3`;

function Access({access, isGame}: {access: ToolAccess; isGame: boolean}) {
    const copied = useSignal('');
    const copy = (text: string, label: string) => (
        <Button aria-label={`Copy ${label}`}
            act={() => navigator.clipboard.writeText(text).then(() => void (copied.value = text))}>
            {copied.value === text ? 'Copied' : 'Copy'}
        </Button>
    );
    const port = `${access.port}`, call = firstCall(access, isGame ? panel : library);
    return (
        <div class="tool-access">
            <p>
                {isGame ? 'With these the game can put a panel into its overlay.'
                    : 'With these a program on this PC can read which games you have.'}
                {' '}They are shown only now, and hold until you disconnect it in Settings, sign out or quit Tolvu.
            </p>
            <Row label="Port" hint={<code>{port}</code>}>{copy(port, 'the port')}</Row>
            <Row label="Token" hint={<code>{access.token}</code>}>{copy(access.token, 'the token')}</Row>
            <Row label="A first call, with bash" hint={<code>{call}</code>}>{copy(call, 'the call')}</Row>
            <footer><Button kind="primary" onClick={closeDialog}>Done</Button></footer>
        </div>
    );
}

/// Lets another program in, or a game, and shows what it needs.
export async function connectTool(game?: Game) {
    const access = await connect(game?.id);
    ask(game ? `Connect ${game.title}` : 'Connect a tool', <Access access={access} isGame={!!game} />);
}
