import {computed, effect, signal} from '@preact/signals';
import {adding} from '../chat/clips';
import {chosen, conversationOf, follow, isInView, open} from '../chat/talk';
import {TalkRoom} from '../chat/talk-room';
import {invoke, listen} from '../core/api';
import {isFreeEscape} from '../core/keyboard';
import * as memory from '../core/memory';
import type {OverlayContext} from '../core/records';
import {account, player, refreshAccount} from '../core/state';
import {watch} from '../core/watch';
import {duration} from '../core/words';
import {loadProjects} from '../library/catalogue';
import '../parts/afloat.css';
import {Button} from '../parts/button';
import {Choice, Empty} from '../parts/controls';
import {openPage} from '../parts/open-page';
import {shortcutName} from '../parts/shortcut-name';
import {OverlayCaptures} from '../views/overlay/captures';
import {OverlayGame} from '../views/overlay/game';
import {OverlayNotes} from '../views/overlay/notes';
import {OverlayPicture} from '../views/overlay/picture';
import {beginToSend} from '../views/overlay/share';
import './overlay.css';

type Place = 'game' | 'captures' | 'friends' | 'notes' | 'picture';
/// It opens where the player left it: who films comes back for his films.
const place = signal((memory.read('overlay place') ?? 'game') as Place);
effect(() => memory.write('overlay place', place.value));
const context = signal<OverlayContext | null>(null);
/// These need a game below them.
const ofGame: [Place, string][] = [['notes', 'Notes'], ['picture', 'Picture']];
const shown = computed(() =>
    (!context.value?.playing && ofGame.some(([name]) => name === place.value) ? 'game' : place.value));

const unread = computed(() => [...conversationOf.value.values()].reduce((sum, thread) => sum + thread.unread, 0));

const close = () => invoke('overlay_close');

function Head() {
    const now = context.value, playing = now?.playing;
    const friends = unread.value ? `Friends · ${unread}` : 'Friends';
    const places: [Place, string][] = [['game', 'Game'], ['captures', 'Captures'], ['friends', friends]];
    if (playing) places.push(...ofGame);
    return (
        <header class="over-game">
            <h1 dir="auto">{playing?.title ?? 'Tolvu'}</h1>
            {playing && <small>{duration(playing.seconds)} played</small>}
            {player.value && (
                <Choice label="Show" value={shown.value} options={places} change={next => (place.value = next)} />
            )}
            <Button kind="primary" onClick={close}>
                {playing ? 'Back to the game' : 'Close'}
                {now && !now.preview && <kbd>{shortcutName(now.shortcut)}</kbd>}
            </Button>
        </header>
    );
}

function writeTo(handle: string) {
    place.value = 'friends';
    open(handle);
}

function Room() {
    const playing = context.value?.playing;
    if (shown.value === 'friends') return <TalkRoom />;
    if (shown.value === 'captures') return <OverlayCaptures playing={playing} write={writeTo} />;
    if (shown.value === 'picture') return <OverlayPicture />;
    return shown.value === 'notes' && playing ? <OverlayNotes gameId={playing.gameId} hasPage={!playing.attached} />
        : <OverlayGame key={playing?.gameId} write={writeTo} />;
}

function App() {
    const phase = account.value?.phase;
    return (
        <>
            <Head />
            <main class="room">
                {player.value ? <Room />
                    : phase && phase !== 'checking' && <Empty title="Sign in to Tolvu in your library" />}
            </main>
        </>
    );
}

/// A key takes the overlay away in the middle of a sentence, which goes on there the next time.
function keepAddressee() {
    if (!player.value) return;
    const name = `overlay writes to ${player.value}`;
    chosen.value = memory.read(name) ?? '';
    return effect(() => memory.write(name, chosen.value));
}

/// Escape gives the game back too, unless it ended something smaller. What is being written is kept.
function onKey(event: KeyboardEvent) {
    if (!event.isComposing && isFreeEscape(event)) void close();
}

void refreshAccount();
listen('tolvu-native-account', refreshAccount);
addEventListener('keydown', onKey);
void loadProjects();
adding.value = () => {
    place.value = 'captures';
    beginToSend();
};
effect(() => void (isInView.value = shown.value === 'friends'));
follow();
effect(keepAddressee);
const look = async () => void (context.value = await invoke('overlay_context'));
effect(() => (player.value ? watch(1, look) : undefined));
openPage(App);
