// The main window. This script has only what the first picture needs. What a player sees who is signed in, and all that
// follows the library, comes behind it with a script of its own: frame/signed-in.tsx.
import {effect, signal} from '@preact/signals';
import {invoke} from '../core/api';
import {account, follow} from '../core/state';
import {WindowBar} from '../frame/window-bar';
import {loadProjects} from '../library/catalogue';
import {openPage} from '../parts/open-page';
import {Unshown} from '../parts/unshown';
import {SignIn} from '../session/sign-in';

const readRest = () => import('../frame/signed-in');
const rest = signal<Awaited<ReturnType<typeof readRest>> | null>(null);
const refusal = signal('');

async function showRest() {
    try {
        rest.value = await readRest();
    } catch {
        refusal.value = 'A part of this window could not be read.';
    }
}

/// Without the rest there is nothing that closing could lose.
const close = () => readRest().then(({closeWindow}) => closeWindow(), () => invoke('quit_launcher'));

function App() {
    const phase = account.value?.phase, isKnown = phase === 'signed-in' || phase === 'offline';
    if (isKnown && rest.value) return <rest.value.SignedIn />;
    return (
        <>
            <WindowBar close={close} />
            {isKnown && refusal.value ? (
                <main class="scroller">
                    <Unshown title="Your library cannot be shown" refusal={refusal}
                        look={async () => location.reload()} />
                </main>
            ) : <SignIn />}
        </>
    );
}

follow();
void loadProjects();
openPage(App);

// Whoever is remembered waits for their library, anybody else for the first picture.
const remembered = ['checking', 'signed-in', 'offline'];
effect(() => void (remembered.includes(account.value?.phase ?? '') && showRest()));
addEventListener('load', showRest);
