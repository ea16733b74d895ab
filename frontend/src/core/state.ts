// What the pages know of the core: the account, the library and the catalogue, kept up to date.
import {computed, effect, signal} from '@preact/signals';
import {invoke, listen} from './api';
import {keepEqual} from './equal';
import {isFinished, isGoing} from './job-status';
import {inOrder, keepLatest, withReason} from './latest';
import {queue} from './queue';
import type {
    Account, ArtworkRole, GamePreferences, Job, NoticeCategory, Release, RunningGame, Settings, Snapshot, SnapshotNews,
} from './records';
import {watch} from './watch';

export const account = signal<Account | null>(null);
export const accountRefusal = signal('');
/// The account of whoever is signed in.
export const player = computed(() => (account.value?.phase === 'signed-in' ? account.value.accountKey : null));

/// Of a picture or film that not everybody may see, for this session alone. `what` is "draft/thumbnail" or the like.
export const privateAddress = (sessionTag: string, id: string, what: string) =>
    `raradu-private://localhost/${sessionTag}/${account.value?.accountKey}/${id}/${what}`;

/// For what belongs to whoever is signed in: the next one sees nothing of it.
export function ownedByPlayer<Value>(empty: Value) {
    const owned = signal(empty);
    effect(() => {
        void player.value;
        owned.value = empty;
    });
    return owned;
}

const snapshot = signal<Snapshot | null>(null);
export const isLoaded = computed(() => snapshot.value !== null);
/// Why the library cannot be shown, in the core's words.
export const libraryRefusal = signal('');

const part = <Value>(read: (from: Snapshot) => Value, empty: Value) =>
    computed(() => (snapshot.value ? read(snapshot.value) : empty));
const byGame = <Value extends {gameId: string}>(list: Value[]) => new Map(list.map(item => [item.gameId, item]));

export const entries = part(from => from.entries, []);
export const entryOf = computed(() => byGame(entries.value));
export const preferences = part(from => from.preferences, null);
/// What discovery remembers, and for whom.
export const discovery = part(from => from.preferences.discovery, null);
export const discoveryOwner = part(from => from.discoveryOwner, '');
export const settings = computed(() => preferences.value?.settings ?? null);
export const isOffline = computed(() => !!settings.value?.offline);
export const collections = computed(() => preferences.value?.collections ?? []);
export const downloads = part(from => from.downloads, []);
/// Why nothing comes now, if so.
export const downloadsWait = part(from => from.downloadsWait, undefined);
export const running = part(from => from.running, []);
export const runningOf = computed(() => byGame(running.value));
export const webGaming = part(from => from.webGaming, null);
export const webGameOf = computed(() => new Map(webGaming.value?.pinnedGames.map(game => [game.id, game])));
export const progress = part(
    from => from.automaticProgress, {unlocked: {}, sources: {}, status: {}, scanning: false, cloudMessage: ''});
export const notices = part(from => from.notifications.items, []);
/// What the player is told at once.
export const alerts = part<Record<NoticeCategory | 'messages', boolean>>(
    ({notifications: {enabled, messageAlerts}}) => ({...enabled, messages: messageAlerts}),
    {achievements: false, downloads: false, updates: false, messages: false});
/// Why there are no new notices.
export const noticesWarning = part(
    from => from.notificationWarning && `${from.notificationWarning} (notifications-v1.json)`, null);
export const warning = part(from =>
    (from.warning !== from.notificationWarning && from.warning) || noticesWarning.value || '', '');
/// The newest download of a game that is not over: it goes on, or waits for the player.
export const jobOf = computed(() =>
    byGame<Job>(downloads.value.filter(job => !isFinished(job)).sort((a, b) => a.createdAt - b.createdAt)));

export const releases = signal<Record<string, Release>>({});

const unchosen: GamePreferences = {
    achievements: {}, favorite: false, wishlist: false, librarySaved: false, wishlistAddedAt: 0, hidden: false,
    ignored: false, followed: false, collections: [], notes: '', backlog: '', cover: null, pinned: false, tags: [],
    seenRelease: '',
};

/// What the player has just chosen, which shows at once and until the core has kept or refused it.
const chosen = signal<Record<string, GamePreferences>>({});
const keptChoicesOf = (gameId: string) => preferences.value?.games[gameId] ?? unchosen;
export const choicesOf = (gameId: string) => chosen.value[gameId] ?? keptChoicesOf(gameId);

/// How messages call a game. The library tells, which knows the catalogue too.
export const titleOfGame = signal((gameId: string) => gameId);

/// The address of the picture that the player gave a game, which changes with the picture; "cover" is the card at the
/// size of lists. Offline nobody tells whether there is one.
export function pictureOf(gameId: string, role: ArtworkRole | 'cover'): string | null {
    const address = `/pictures/${gameId}/${role}`;
    if (!preferences.value) return account.value?.phase === 'offline' ? address : null;
    const {cover, artwork} = choicesOf(gameId);
    const name = role === 'card' || role === 'cover' ? cover : artwork ? artwork[role] : role === 'hero' ? cover : null;
    return name && `${address}?${name}`;
}

/// Some of a record, or what follows from the record as it is when its turn comes.
export type Change<Whole> = Partial<Whole> | ((now: Whole) => Partial<Whole>);
export const changed = <Whole>(now: Whole, change: Change<Whole>) =>
    ({...now, ...(typeof change === 'function' ? change(now) : change)});

const saved = queue();

/// The core takes whole records, so each change waits for the one before it and then asks what holds now: leaving a
/// field and pressing a button is one click, and the core changes records by itself too.
export const changeRecord = (change: () => Promise<unknown>) =>
    saved(() => look().then(change).then(() => refresh()));

/// Whatever was begun to be saved is saved, or refused.
export const settled = () => saved(async () => {});

/// Over when the core has kept it. What the page knows of the library follows, and until then the choice itself shows.
export function choose(gameId: string, change: Change<GamePreferences>): Promise<void> {
    const shown = changed(choicesOf(gameId), change);
    chosen.value = {...chosen.value, [gameId]: shown};
    return new Promise((kept, refused) => changeRecord(async () => {
        await invoke('set_game_preferences', {gameId, value: changed(keptChoicesOf(gameId), change)});
        kept();
    }).finally(() => {
        const {[gameId]: latest, ...others} = chosen.value;
        if (latest === shown) chosen.value = others;
    }).catch(refused));
}

export const saveSettings = (change: Change<Settings>) =>
    changeRecord(() => invoke('save_settings', {value: changed(settings.value!, change)}));

export const refreshAccount = withReason(accountRefusal, keepLatest(account, () => invoke('native_auth_status')));

/// After the first minute nobody reads seconds, and what tells the time need not be drawn again with each of them.
const inMinutes = (game: RunningGame) => ({...game, seconds: game.seconds - (game.seconds < 60 ? 0 : game.seconds % 60)});

/// The core tells a page only what that does not know.
function completed(news: SnapshotNews, known: Snapshot | null): Snapshot {
    const whole = {...news, running: news.running.map(inMinutes), releases: null} as Snapshot, {preferences} = news;
    if (!known) return whole;
    return {
        ...whole,
        notifications: news.notifications ?? known.notifications,
        entries: news.entries ?? known.entries,
        downloads: news.downloads ?? known.downloads,
        preferences: preferences ? {
            ...preferences,
            games: {...known.preferences.games, ...preferences.games},
            activity: {...known.preferences.activity, ...preferences.activity},
        } : known.preferences,
    };
}

const installed = computed(() => downloads.value.filter(job => job.status === 'complete').length);
/// How many were when the releases came: these are many and change little, so only then they are due again.
let installedThen = 0;

/// Of a page that knows nothing yet.
const noRevisions = {discoveryOwner: '', notifications: 0, entries: 0, preferences: 0, downloads: 0};
const begin = inOrder();

/// It only peeks, or whoever follows the library would begin anew.
async function look(includeReleases = !isLoaded.peek() || installed.peek() !== installedThen) {
    const isNews = begin(), known = snapshot.peek();
    const news = await invoke('snapshot', {includeReleases, revisions: known?.revisions ?? noRevisions});
    if (news.releases) releases.value = keepEqual(releases.value, news.releases);
    if (!isNews()) return;
    snapshot.value = keepEqual(snapshot.value, completed(news, known));
    if (includeReleases) installedThen = installed.peek();
    libraryRefusal.value = '';
}

export async function refresh(includeReleases?: true) {
    try {
        await look(includeReleases);
    } catch (refusal) {
        libraryRefusal.value = (refusal as Error).message;
        await refreshAccount();                               // in offline mode a session ends without an event
    }
}

/// When the release host was last asked; never, where the clock was ahead then.
export const checkedAt = (known?: Release) => (known && known.checkedAt <= Date.now() ? known.checkedAt : 0);

/// Asks the release host for the newest release that can be installed.
export async function checkRelease(gameId: string): Promise<Release> {
    const release = await invoke('check_release', {gameId});
    releases.value = {...releases.value, [gameId]: release};
    return release;
}

const isMoving = computed(() => running.value.length > 0 || downloads.value.some(isGoing));

/// The core sends no event for the library, so the pages ask: every second while something moves, else now and then.
function watchLibrary(): () => void {
    libraryRefusal.value = '';
    if (document.hidden) void refresh();                      // whoever opens the window finds it there
    return watch(() => (isMoving.value ? 1 : 4), refresh);
}

/// Follows the account from its first check on, and the library while somebody is signed in.
export function follow() {
    void refreshAccount();
    listen('tolvu-native-account', refreshAccount);
    const phase = computed(() => account.value?.phase);
    effect(() => {
        if (phase.value !== 'signed-in') return;
        const stop = watchLibrary();
        return () => {
            stop();
            begin()();                                        // an answer still under way is of the session that ended
            snapshot.value = null;
        };
    });
}
