import {render} from 'preact';
import {computed, signal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {TalkRoom} from '../chat/talk-room';
import {follow} from '../chat/talk';
import {invoke, listen} from '../core/api';
import {keepEqual} from '../core/equal';
import {isTyping} from '../core/keyboard';
import type {OverlayContext, OverlayOverview} from '../core/records';
import {account, refreshAccount} from '../core/state';
import {watch} from '../core/watch';
import {duration} from '../core/words';
import {Emblem} from '../cover/emblem';
import {loadProjects} from '../library/catalogue';
import {Button} from '../parts/button';
import {Empty, Progress} from '../parts/controls';
import {Dialog} from '../parts/dialog';
import {Hint} from '../parts/hint';
import {Refusal} from '../parts/refusal';
import {ReleaseNotes} from '../parts/release-notes';
import {Sheets, type Sheet} from '../parts/sheets';
import {shortcutName} from '../parts/shortcut-name';
import './overlay.css';

const context = signal<OverlayContext | null>(null);
const overview = signal<OverlayOverview | null>(null);
const refusal = signal('');

/// The clock goes on every second; what is known of the game changes less often.
const lookAtGame = async () => void (context.value = await invoke('overlay_context'));
async function lookAtProgress() {
    try {
        overview.value = keepEqual(overview.value, await invoke('overlay_overview'));
        refusal.value = '';
    } catch (refused) {
        refusal.value = (refused as Error).message;
    }
}

function Achievements({game}: {game: OverlayOverview}) {
    const all = game.achievements!, reached = all.filter(({unlocked}) => unlocked).length;
    return (
        <section>
            <h2>{reached} of {all.length} achievements</h2>
            <Progress share={reached / all.length} label="Achievements" />
            <ul>
                {all.map(({id, title, description, spoiler, unlocked, saveProgress}) => {
                    const isSecret = spoiler && !unlocked, {current = 0, target = 1} = saveProgress ?? {};
                    return (
                        <li key={id}>
                            <Emblem game={game.title!} name={id} share={unlocked ? undefined : current / target} />
                            <span>
                                <strong>{isSecret ? 'A secret' : title}</strong>
                                <small>{isSecret ? 'You will know when you have reached it.' : description}</small>
                            </span>
                            {saveProgress && !unlocked && !isSecret && <small>{current} of {target}</small>}
                        </li>
                    );
                })}
            </ul>
            {game.progressMessage && <small>{game.progressMessage}</small>}
        </section>
    );
}

function Game() {
    const game = overview.value;
    if (refusal.value) return <Empty title={refusal.value} />;
    if (!game) return null;
    if (game.preview) {
        return <Empty title="This opens over your game"><p>There you see how far you are in it.</p></Empty>;
    }
    if (game.ended) return <Empty title="The game has ended" />;
    const {achievements = [], release} = game;
    if (!achievements.length && !release) return <Empty title="Enjoy the game" />;
    return (
        <div class="above-game">
            {achievements.length > 0 && <Achievements game={game} />}
            {release && (
                <section>
                    <h2>{release.name || release.tag}</h2>
                    <ReleaseNotes notes={release.body} />
                </section>
            )}
        </div>
    );
}

const sheets: Sheet[] = [
    {name: '', text: 'Game', View: Game},
    {name: 'friends', text: 'Friends', View: TalkRoom},
];

const close = () => invoke('overlay_close');

/// Escape gives the game back too, unless it ends something smaller.
function onKey(event: KeyboardEvent) {
    if (event.key === 'Escape' && !event.defaultPrevented && !isTyping() && !document.querySelector(':modal, :popover-open'))
        void close();
}

function Head() {
    const now = context.value, playing = now?.playing;
    return (
        <header class="over-game">
            <h1>{playing?.title ?? 'Tolvu'}</h1>
            {playing && <small>Played for {duration(playing.seconds)}</small>}
            <Button kind="primary" onClick={close}>
                {playing ? 'Back to the game' : 'Close'}
                {now && <kbd>{shortcutName(now.shortcut)}</kbd>}
            </Button>
        </header>
    );
}

const isSignedIn = computed(() => account.value?.phase === 'signed-in');

function Room() {
    useEffect(() => {
        const ends = [watch(1, lookAtGame), watch(5, lookAtProgress)];
        return () => ends.forEach(end => end());
    }, []);
    return <Sheets under="" label="In the overlay" sheets={sheets} props={{}} />;
}

function App() {
    return (
        <>
            <Head />
            <main class="room">
                {isSignedIn.value ? <Room /> : account.value && <Empty title="Sign in to Tolvu in your library" />}
            </main>
            <Dialog />
            <Refusal />
            <Hint />
        </>
    );
}

void refreshAccount();
listen('tolvu-native-account', refreshAccount);
addEventListener('keydown', onKey);
void loadProjects();
follow();
render(<App />, document.body);
