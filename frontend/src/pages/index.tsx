import {render} from 'preact';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {listen} from '../core/api';
import {leaveAt, path, place, returnTo} from '../core/route';
import {account, follow, isLoaded, libraryRefusal, refresh} from '../core/state';
import {Side} from '../frame/side';
import {closeWindow, TitleBar} from '../frame/title-bar';
import {loadProjects} from '../library/catalogue';
import {Button} from '../parts/button';
import {Dialog} from '../parts/dialog';
import {Empty} from '../parts/controls';
import {Refusal} from '../parts/refusal';
import {Catalogue} from '../views/catalogue';
import {Library} from '../views/library';
import {SignIn} from '../views/sign-in';

const views: Record<string, () => preact.JSX.Element> = {
    '': Library,
    'catalogue': Catalogue,
};

function View() {
    const room = useRef<HTMLElement>(null);
    const now = path.value;
    useLayoutEffect(() => {
        const frame = requestAnimationFrame(() => (room.current!.scrollTop = returnTo()));
        return () => cancelAnimationFrame(frame);
    }, [now]);
    const Shown = views[place.value] ?? Library;
    return (
        <main ref={room} class="scroller" onScroll={event => leaveAt(event.currentTarget.scrollTop)}>
            {isLoaded.value ? <Shown key={now} /> : libraryRefusal.value && (
                <Empty title="Your library cannot be shown">
                    <p role="alert">{libraryRefusal}</p>
                    <Button kind="primary" act={refresh}>Try again</Button>
                </Empty>
            )}
        </main>
    );
}

function App() {
    const isSignedIn = account.value?.phase === 'signed-in';
    return (
        <>
            <TitleBar hasLibrary={isSignedIn} />
            {isSignedIn ? (
                <div class="signed-in">
                    <Side />
                    <View />
                </div>
            ) : <SignIn />}
            <Dialog />
            <Refusal />
        </>
    );
}

follow();
void loadProjects();
listen('tolvu-request-quit', closeWindow);
render(<App />, document.body);
