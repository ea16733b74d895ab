import {signal, useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import {invoke} from '../core/api';
import * as memory from '../core/memory';
import type {Account} from '../core/records';
import {cancelSignIn, openSignIn, signIn} from '../core/sign-in';
import {account, accountRefusal, refreshAccount} from '../core/state';
import {Cover} from '../cover/cover';
import {projects} from '../library/catalogue';
import {Button} from '../parts/button';
import {Tick} from '../parts/controls';
import {tell} from '../parts/toast';
import './sign-in.css';

/// Until they sign out themselves.
const isHere = signal(false);

/// For a browser that the launcher cannot open. Copying works only right at the click, so the address is there by then.
/// What is said of it goes with the sign-in.
export function CopyAddress() {
    const {answer: address} = useAnswer(() => invoke('native_auth_link'), []);
    const takeBack = useRef<(() => void) | null>(null);
    useEffect(() => () => takeBack.current?.(), []);
    const copy = async () => {
        await navigator.clipboard.writeText(address.value!);
        takeBack.current = tell('The address is copied. Open it in any browser on this PC.');
    };
    return <Button kind="quiet" disabled={!address.value} act={copy}>Copy the address</Button>;
}

function SignInForm() {
    const remember = useSignal(memory.read('remember me') !== 'no');
    const choose = (isOn: boolean) => {
        memory.write('remember me', isOn ? 'yes' : 'no');
        remember.value = isOn;
    };
    return (
        <>
            <Button kind="primary" act={() => signIn(remember.value)} autofocus>Sign in with your browser</Button>
            <Tick isOn={remember.value} change={choose}>
                Remember me
                <small>Stay signed in, and play your installed games without a network too.</small>
            </Tick>
        </>
    );
}

/// The refusal when offline mode is on and nobody is remembered. To a newcomer it would sound like a fault.
const newcomer = 'nobody_remembered';

const hasBeenHere = () => !!memory.read('has signed in');
export function noteSignIn() {
    memory.write('has signed in', 'yes');
    isHere.value = true;
}
export const noteSignOut = () => void (isHere.value = false);

/// It forgets who is remembered. So it is only there for whoever has waited: mostly the check is over in a moment, and
/// without a network their games show.
function AnotherWay() {
    const isSlow = useSignal(false);
    useEffect(() => {
        const timer = setTimeout(() => (isSlow.value = true), 5000);
        return () => clearTimeout(timer);
    }, []);
    return isSlow.value ? <Button kind="quiet" act={cancelSignIn}>Sign in another way</Button> : null;
}

function Phase({now}: {now: Account | null}) {
    switch (now?.phase) {
        case 'signed-out':
        case 'error':
            return (
                <>
                    <h1>Your games, in&nbsp;one&nbsp;place</h1>
                    <p>
                        {isHere.value ? 'Your session has ended. Sign in to go on.'
                            : 'Ports, engines, emulators and browser games: found, installed and kept up to date.'}
                    </p>
                    {now.error && (now.errorCode !== newcomer || hasBeenHere()) && <p role="alert">{now.error}</p>}
                    <SignInForm />
                </>
            );
        case 'waiting':
            return (
                <>
                    <h1>Finish in your browser</h1>
                    <p class="going-on">Waiting for your sign-in. This window goes on by itself.</p>
                    <div class="buttons">
                        <Button kind="primary" act={openSignIn}>Open the page again</Button>
                        <Button act={cancelSignIn}>Cancel</Button>
                    </div>
                    <CopyAddress />
                </>
            );
        default:
            return accountRefusal.value ? (
                <>
                    <h1>Not ready</h1>
                    <p role="alert">{accountRefusal}</p>
                    <Button kind="primary" act={refreshAccount}>Try again</Button>
                </>
            ) : (
                <>
                    <h1>One moment</h1>
                    <p class="going-on">Checking your account.</p>
                    {now?.phase === 'checking' && <AnotherWay />}
                </>
            );
    }
}

/// Before anybody is signed in: what the launcher has to offer, and the way in.
export function SignIn() {
    const games = projects.value.filter(project => project.category === 'Games');
    const shown = games.filter((_, at) => at % Math.ceil(games.length / 30) === 0);
    return (
        <main class="sign-in">
            <section>
                <img class="brand" src="/wordmark.svg" alt="Tolvu" />
                <Phase now={account.value} />
                <footer>
                    <Button kind="quiet" act={() => invoke('open_privacy')}>Privacy notice</Button>
                </footer>
            </section>
            <div class="wall" aria-hidden="true">
                {shown.map(({id, title, category}) => (
                    <Cover key={id} id={id} title={title} category={category} />
                ))}
            </div>
        </main>
    );
}
