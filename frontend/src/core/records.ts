// What the core answers, as far as the pages use it. Times are milliseconds since 1970, sizes are bytes.

export interface Account {
    phase: 'signed-in' | 'offline' | 'checking' | 'signed-out' | 'error' | 'waiting';
    accountKey: string | null;
    displayName: string | null;
    remembered: boolean;
    pending: boolean;
    error: string | null;
    /// It signs in by itself once the service answers.
    awaitsService: boolean;
}

export interface OfflineGame {
    gameId: string;
    title: string;
    running: boolean;
}

export type UpdateMode = 'manual' | 'on-launch' | 'automatic' | 'priority';

export interface UpdatePolicy {
    mode: UpdateMode;
    hold: boolean;
    duringPlay: 'inherit' | 'allow' | 'pause';
}

/// A game of the library: something on this computer that can be started.
export interface Entry {
    gameId: string;
    title: string;
    executable: string;
    sha256: string;
    addedAt: number;
    arguments: string[];
    workingDirectory: string | null;
    versionLabel: string;
    custom: boolean;
    managed: boolean;
    hasOtherSetupTarget: boolean;
    setupPackageVersion: string | null;
    canChooseCartridge: boolean;
    installedBytes: number;
    releaseId: number | null;
    assetId: number | null;
    packageSha256: string | null;
    dependencySha256: string | null;
    dataPrepared: boolean;
    previousVersions: string[];
    earlierVersion: string | null;
    testingVersion: string | null;
    testingSelected: boolean;
    updates: UpdatePolicy;
    /// What all its versions took; `installedBytes` is what the one in use did.
    recordedBytes: number;
    /// Of what is installed; the player may change `versionLabel`.
    packageVersion?: string;
}

export type Backlog = '' | 'playing' | 'on-hold' | 'unplayed' | 'completed';

export interface GamePreferences {
    achievements: Record<string, number>;
    favorite: boolean;
    wishlist: boolean;
    librarySaved: boolean;
    wishlistAddedAt: number;
    hidden: boolean;
    ignored: boolean;
    followed: boolean;
    collections: string[];
    notes: string;
    backlog: Backlog;
    cover: string | null;
    artwork?: Artwork | null;
    pinned: boolean;
    tags: string[];
    seenRelease: string;
}

export interface Artwork {
    hero: string | null;
    background: string | null;
    logo: string | null;
    title: string | null;
}

export type ArtworkRole = 'card' | 'hero' | 'background' | 'logo';

export type CollectionColour = 'violet' | 'amber' | 'mint' | 'blue' | 'rose';

export interface CollectionRules {
    installed: boolean;
    favorite: boolean;
    unplayed: boolean;
    platform: string;
    kind: string;
    backlog: Backlog;
    tag: string;
}

export interface Collection {
    id: string;
    name: string;
    color: CollectionColour;
    rules: CollectionRules | null;
}

export interface PlaySession {
    startedAt: number;
    endedAt: number;
    seconds: number;
    exitCode: number | null;
    playSessionId?: string;
}

export interface Activity {
    totalSeconds: number;
    launches: number;
    lastPlayed: number;
    lastSessionSeconds: number;
    sessions: PlaySession[];
}

export interface Settings {
    homeShelves: string[];
    offline: boolean;
    view: 'grid' | 'list';
    sort: 'title' | 'recent' | 'added' | 'playtime';
    density: 'comfortable' | 'compact';
    pauseDownloadsWhilePlaying: boolean;
    checkUpdatesOnStart: boolean;
    closeToTray: boolean;
    downloadLimitKib: number;
    downloadSchedule: boolean;
    downloadStart: number;
    downloadEnd: number;
}

/// How the library is arranged, as a file carries it between computers.
export interface Layout {
    view: string;
    sort: string;
    density: string;
    homeShelves: string[];
    collections: (Collection & {games: string[]})[];
}

export type SyncAction = 'auto' | 'pause' | 'inspect' | 'use-cloud' | 'use-device';

/// Names one state of the layout that the account keeps.
export interface SyncStamp {
    accountKey: string;
    revision: number;
    generation: string | null;
}

export interface SyncStatus {
    state: 'off' | 'on' | 'offline' | 'signed-out' | 'unavailable' | 'cleared' | 'conflict' | 'changed';
    active: boolean;
    /// This computer took over the account's layout.
    refreshed: boolean;
    stamp: SyncStamp | null;
    hasCloudLayout: boolean;
}

/// A collection of the account's, as a link names it.
export interface SharedCollection {
    id: string;
    ownerTag: string;
}

/// What discovery remembers for the player: filters, and the games to look at.
export interface Discovery {
    includeDevelopment: boolean;
    useLibraryInterests: boolean;
    /// Which of the player's interests the games of the queue meet.
    matches: Record<string, {genre: boolean; system: boolean}>;
    managedOnly: boolean;
    platform: string;
    systems: string[];
    genres: string[];
    excludedGenres: string[];
    excludedTags: string[];
    queue: string[];
    /// The game that shows; at the end of the queue, its length.
    cursor: number;
    visited: string[];
}

/// A tag that the community gives, with the projects that carry it.
export interface ProjectTag {
    name: string;
    projects: string[];
}

export type ChartKind = 'interest' | 'releases';
export type ChartPeriod = '7d' | '30d' | 'all';

/// A published chart, by its day: "2026-12-31".
export interface ChartDay {
    id: string;
    day: string;
}

export interface ChartRow {
    project: {id: string; title: string; url: string; thumbnail: string; repo?: string | null};
    interest: number;
    releases: {url: string; publishedAt: string; tag: string}[];
}

export interface Chart {
    /// From where it came: "cached" is a copy that was kept on this computer.
    transport: {mode: 'online' | 'cached'};
    snapshot: ChartDay;
    document: {rows: ChartRow[]};
    /// The chart before it, if there was one.
    previousDocument?: {day: string; rows: ChartRow[]} | null;
    cacheWarning?: string;
}

export interface Preferences {
    games: Record<string, GamePreferences>;
    collections: Collection[];
    activity: Record<string, Activity>;
    settings: Settings;
    wishlistOrder: string[];
    discovery: Discovery;
}

export interface RunningGame {
    canShareGame: boolean;
    gameId: string;
    pid: number;
    startedAt: number;
    seconds: number;
}

export interface ReleaseAsset {
    id: number;
    name: string;
    size: number;
    url: string;
    sha256: string | null;
    /// The launcher can install this file by itself.
    managed: boolean;
    integritySource: string;
    dependency: {name: string; bytes: number; sha256: string} | null;
}

export interface Release {
    gameId: string;
    releaseId: number;
    tag: string;
    name: string;
    body: string;
    url: string;
    publishedAt: string;
    checkedAt: number;
    assets: ReleaseAsset[];
    prerelease: boolean;
    /// The host's newest release, when it holds nothing to install and this one is offered in its place.
    newerTag?: string;
}

export type JobStatus =
    | 'queued' | 'scheduled' | 'downloading' | 'verifying' | 'extracting' | 'activating'
    | 'paused' | 'failed' | 'cancelled' | 'complete';

/// Why something does not come now: a game is played, the settings, the game's update policy, or the server.
export type Wait = 'play' | 'offline' | 'hours' | 'hold' | 'older' | 'policy' | 'retry';

export interface Job {
    id: string;
    gameId: string;
    title: string;
    release: Release;
    asset: ReleaseAsset;
    status: JobStatus;
    downloaded: number;
    reused?: number;
    total: number;
    speed: number;
    /// Per cent, while files are unpacked and put in place.
    progress: number;
    error: string;
    /// What it waits for, where `error` tells that.
    wait?: Wait;
    createdAt: number;
    origin: 'manual' | 'on-launch' | 'automatic';
    retry: {attempts: number; nextAt: number};
}

export type NoticeCategory = 'achievements' | 'downloads' | 'updates';

export interface Notice {
    id: string;
    category: NoticeCategory;
    gameId: string;
    title: string;
    message: string;
    createdAt: number;
    /// 0: unread.
    readAt: number;
}

/// How web games are drawn, and every game whose picture is drawn anew. The numbers are per cent.
export interface GpuProfile {
    rtxVsr: boolean;
    highPerformanceGpu: boolean;
    webgpuEnabled: boolean;
    unlockFrameRate: boolean;
    backgroundThrottle: boolean;
    qualityPreset: 'native-aa' | 'ultra-quality' | 'quality' | 'balanced' | 'performance';
    autoAttachUpscaler: boolean;
    sharpness: number;
    neuralPreset: 'off' | 'natural' | 'balanced' | 'cinematic' | 'custom';
    neuralIntensity: number;
    neuralLocalTone: number;
    neuralStructure: number;
    neuralSkinHudProtect: number;
    splitCompare: boolean;
}

/// The picture that is drawn anew above a game.
export interface UpscalerState {
    upscaler: {
        hardware: {wgcD3d11Supported: boolean};
        /// Its sharpness may be the game's own.
        active: {lastError: string | null; sharpness: number} | null;
    };
    profile: GpuProfile;
    /// The one below the overlay.
    attachedToCurrent: boolean;
}

/// How a pack draws a game. The numbers are per cent.
export interface PackTuning {
    preset: 'anti-slop-balanced' | 'natural' | 'cinematic' | 'custom';
    preSrPass: boolean;
    temporalStabilize: boolean;
    modelScalePercent: number;
    neuralIntensity: number;
    localTone: number;
    structureIntensity: number;
    skinUiProtection: number;
    frameGenMode: 'off' | '2x' | '3x' | '4x';
    toggleKey: 'F6' | 'F7' | 'F8';
}

/// What a game's own files can do for its picture, and what was done to them.
export interface PictureReport {
    settings: {
        autoAttachUpscaler: boolean;
        /// As for every game until the player chooses.
        qualityPreset: GpuProfile['qualityPreset'] | null;
        sharpness: number | null;
        dlssUpgradedVersion: string | null;
        experimentalPackSource: string | null;
        experimentalTuning: PackTuning;
    };
    antiCheatDetected: string[];
    dllUpgradeAllowed: boolean;
    dlssTargets: {relativePath: string; featureLabel: string}[];
    upgradableCount: number;
    otherUpscalers: string[];
    backupPresent: boolean;
    streamlineSdkReady: boolean;
    /// Otherwise it cannot be fetched.
    streamlineSdkReviewed: boolean;
    experimentalPack: {installed: boolean; sourceName: string; files: {fileName: string; label: string}[]};
    experimentalAllowed: boolean;
    experimentalActive: boolean;
}

export type WebGameCategory = 'WebGPU / 3D' | 'Cloud Gaming' | 'Emulator / Retro' | 'Indie Web';

/// A web game that the player pinned.
export interface WebGame {
    id: string;
    title: string;
    url: string;
    category: WebGameCategory;
    allowCrossOrigin: boolean;
}

export interface WebVisit {
    url: string;
    title: string;
    visitedAt: number;
}

export interface WebGaming {
    profile: GpuProfile;
    pinnedGames: WebGame[];
    history: WebVisit[];
    browserRunning: boolean;
    /// The address of Tolvu's own web game.
    playground: string;
    /// When a browser last ended before it had a window.
    noWindowAt?: number;
}

/// Whether the player can ask this computer for installs on the website, and by what name.
export interface RemoteInstalls {
    enabled: boolean;
    label: string | null;
    until: number | null;
    default_label?: string;
}

/// What the last look at a game's saves found.
export interface GameProgress {
    checkedAt: number;
    filesFound: number;
    validFiles: number;
    message: string;
    /// The folder that the player chose, which follows the game from version to version.
    source: string | null;
    /// By achievement: the value that decides.
    goalProgress: Record<string, number>;
}

/// What the player's saves have shown, by game.
export interface AutomaticProgress {
    unlocked: Record<string, Record<string, {detectedAt: number}>>;
    /// The folders that the player chose.
    sources: Record<string, string>;
    status: Record<string, GameProgress>;
    cloudMessage: string;
}

/// How often the large parts of the library have changed.
export interface Revisions {
    discoveryOwner: string;
    notifications: number;
    entries: number;
    preferences: number;
    downloads: number;
}

export interface Snapshot {
    discoveryOwner: string;
    notifications: {
        /// Newest first.
        items: Notice[];
        /// What the player is told at once.
        enabled: Record<NoticeCategory, boolean>;
        messageAlerts: boolean;
    };
    notificationWarning: string | null;
    automaticProgress: AutomaticProgress;
    entries: Entry[];
    preferences: Preferences;
    running: RunningGame[];
    downloads: Job[];
    releases: Record<string, Release> | null;
    warning: string | null;
    revisions: Revisions;
    /// Why nothing comes now, be it for a game, a mod or a backup.
    downloadsWait?: Wait;
    webGaming: WebGaming;
}

type LargePart = 'notifications' | 'entries' | 'preferences' | 'downloads';
export type SnapshotNews = Omit<Snapshot, LargePart> & {[Part in LargePart]: Snapshot[Part] | null};

export interface StorageLocation {
    id: string;
    path: string;
    available: boolean;
    freeBytes: number | null;
    totalBytes: number | null;
    recordedBytes: number;
}

export type WorkKind = 'backup' | 'restore' | 'move' | 'preparation' | 'testing' | 'libraries';

/// Long work for a game: how far it is, in bytes, or how it ended.
export interface GameWork {
    gameId: string;
    kind: WorkKind;
    state: 'running' | 'complete' | 'cancelled' | 'failed';
    began: number;
    /// That it has taken.
    seconds: number;
    done: number;
    total: number;
    message: string;
    /// Of the refusal, if it has one.
    code?: string;
    operation: string;
    canCancel: boolean;
    /// Until the player lets downloads run.
    isWaiting?: boolean;
}

/// How far work on mods or captures is, in bytes, and by which name it is stopped.
export interface StorageProgress {
    gameId: string;
    done: number;
    total: number;
}

export interface StorageOverview {
    defaultLocation: string;
    locations: StorageLocation[];
    downloadCacheBytes: number;
    clearableCacheBytes: number;
}

export interface GameStorage {
    location: string;
    locations: StorageLocation[];
    portableBackup: boolean;
    /// Where player's files from an earlier installation lie that did not come along.
    earlierFiles?: string;
    /// Their disk is not connected.
    areEarlierFilesAway?: true;
    /// Where what repairs replaced lies: files of the game that the player had changed.
    replacedFiles?: string;
    /// Earlier copies of the game that still have such files, because a repair had no room for them.
    leftByRepairs?: string[];
    /// Folders where moves left copies of the player's files.
    leftByMoves?: string[];
    /// Where the game may have saves that no backup of it holds.
    savesElsewhere?: string[];
}

export interface MeasuredVersion {
    version: string;
    role: string;
    packageBytes: number;
    otherBytes: number;
}

export interface CaptureList {
    items: Capture[];
    limit: number;
    /// Where the files of older captures lie, once there are more than are listed.
    olderIn?: string;
}

export interface Integrity {
    checked: number;
    healthy: number;
    missing: string[];
    changed: string[];
}

export interface ExecutableBinding {
    executable: string;
    sha256: string;
    assetId: number | null;
}

export interface LaunchProfile {
    id: string;
    name: string;
    arguments: string;
    workingDirectory: string | null;
    needsReview: boolean;
}

/// The languages that a game can speak, by file. `revision` is sent back with a change.
export interface GameLanguages {
    languages: {file: string; name: string; localName: string}[];
    current: string;
    revision: string;
    shared: boolean;
}

export interface LaunchProfiles {
    binding: ExecutableBinding;
    selected: string | null;
    defaultArguments: string;
    defaultWorkingDirectory: string | null;
    profiles: LaunchProfile[];
}

export type LaunchProfileChange =
    | {action: 'save'; id?: string; name: string; arguments: string; workingDirectory?: string | null}
    | {action: 'select'; id?: string | null}
    | {action: 'remove'; id: string};

export interface CheckSummary {
    checked: number;
    available: number;
    errors: string[];
}

/// One version of a texture pack.
export interface Pack {
    publicationId: string;
    version: string;
    archiveSha256: string;
    archiveBytes: number;
}

/// A texture pack that keeps itself up to date.
export interface PackSubscription {
    listingId: string;
    title: string;
    /// What is installed.
    current: Pack | null;
    /// An earlier version, or one that a collection names, that was not finished.
    pendingPublicationId?: string;
    removing: boolean;
    status: 'pending' | 'installed' | 'publicationHeld' | 'compatibilityHeld' | 'gameBusy' | 'locationChanged'
        | 'downloadsPaused' | 'retry' | 'removing' | 'removalHeld';
    /// Why it is held.
    conflict: string | null;
    nextCheckAt: number;
    versionHeld: boolean;
    /// Of a version that is not complete yet.
    arrivedBytes?: number;
    /// The launcher is at it now.
    changing: boolean;
}

export interface LoadOrder {
    /// Names what the player saw; a change to anything else is refused.
    revision: string;
    packs: {listingId: string; title: string; version: string; enabled: boolean}[];
    /// Installed packs that the game has not taken into its order yet.
    pending: number;
    needsGameSetup: boolean;
    canUndo: boolean;
}

export type LoadOrderChange =
    | {operation: 'move'; listingId: string; direction: 'higher' | 'lower'}
    | {operation: 'undo'};

/// A page that something outside the library's pages asks for.
export type ShortcutLocation = 'desktop' | 'start-menu';
export type ShortcutStatus = 'absent' | 'ready' | 'missing' | 'changed';

export type LibraryTarget =
    | {screen: 'game' | 'game-rtx' | 'section' | 'people' | 'inbox'; value: string}
    | {screen: 'guides' | 'creator' | 'catalogue-creator' | 'private-preview'; value: string}
    | {screen: 'guide-edition'; value: {id: string; edition: number | null}}
    | {screen: 'discussion'; value: {threadId: string; postId: string | null}}
    | {screen: 'community-group'; value: {groupId: string; section: string; itemId: string}}
    | {screen: 'playtest-round'; value: {gameId: string; campaignId: string}}
    | {screen: 'playtest-invitation'; value: {gameId: string; invitationId: string}}
    | {screen: 'library-collection'; value: SharedCollection}
    | {screen: 'workshop-pack'; value: {listingId: string}}
    | {screen: 'other'; value: unknown};

/// What the window of Friends & Chat is to show.
export interface ChatContext {
    target: {screen: 'friends' | 'messages'; handle: string};
    /// Raised whenever the window is opened, also when it was open.
    revision: number;
}

export interface TrayRow {
    id: string;
    label: string;
    enabled: boolean;
    separator: boolean;
    children: TrayRow[];
}

/// What the launcher does about its own next version.
export interface LauncherUpdate {
    currentVersion: string;
    status: 'idle' | 'checking' | 'current' | 'downloading' | 'ready' | 'installing' | 'paused' | 'error' | 'offline';
    automatic: boolean;
    /// That is on offer, or ready, with its release notes.
    version: string | null;
    notes: string;
    downloaded: number;
    total: number | null;
    checkedAt: number | null;
    error: string | null;
    errorCode?: string;
    /// What the player has to end before the launcher can restart.
    restartBlocked: string | null;
}

export interface TrayMenu {
    /// Names this opening of the menu.
    ticket: string;
    active: boolean;
    rows: TrayRow[];
}

/// A picture, a video or the captions of one, known by its digest.
export interface MediaFile {
    id: string;
    kind: 'image' | 'video' | 'captions';
    sha256: string;
    sizeBytes: number;
    metadata: {width?: number; height?: number; duration?: number; thumbnail?: {sha256: string}};
}

export interface MediaItem {
    assetId: string;
    kind: 'image' | 'video';
    caption: string;
    credit: string;
    sourceUrl: string;
    spoiler: boolean;
    audience: 'general' | 'unrated' | 'mature';
    warnings: ('gore' | 'sexual' | 'violence' | 'flashing')[];
    posterId?: string;
    captions?: {assetId: string; language: string; label: string}[];
}

/// What creators published of a game.
export interface MediaPage {
    galleries: {id: string; creator: {title: string}; document: {items: MediaItem[]}; assets: MediaFile[]}[];
    nextCursor: string | null;
    transport: {mode: string; capturedAt: string; warning: string | null};
}

/// What this computer has of such a file.
export interface MediaCopy {
    hash: string;
    sizeBytes: number;
    cachedBytes: number;
    complete: boolean;
    /// It stays until the player removes it; other copies go when their room is wanted.
    kept: boolean;
    downloading: boolean;
    transport: {mode: string; warning: string | null};
}

export interface MediaCache {
    bytes: number;
    kept: string[];
}

/// A reviewed mod that the player keeps installed, or did.
export interface ModSubscription {
    subscribed: boolean;
    version: string | null;
    status: 'queued' | 'installed' | 'needs-attention' | 'restored' | 'unsubscribed' | 'unsubscribed-local-copy-kept'
        | 'unsubscribed-game-absent-files-kept';
    checkedAt: number;
    error: string | null;
}

/// A mod of a profile. Without a version its archive is still to be imported; without plugins all are used.
export interface ModChoice {
    id: string;
    version: string | null;
    enabled: boolean;
    plugins?: string[];
}

/// Mods for OpenMW that are played together, in the order in which they load.
export interface ModProfile {
    id: string;
    name: string;
    gameId: 'openmw';
    mods: ModChoice[];
}

export interface ModPackage {
    id: string;
    title: string;
    version: string;
    /// The mods that it needs, where it is reviewed.
    dependencies: string[];
    plugins: string[];
    /// The current one first, then the others from the oldest on.
    versions: {version: string; title: string; importedAt: number | null; plugins: string[]}[];
}

/// What an archive has to offer.
export interface ImportPlan {
    token: string;
    title: string;
    components: {id: string; label: string; files: string[]; plugins: string[]}[];
    warnings: string[];
    profileId: string;
    modId: string | null;
    /// The components of which that mod was made, if that is known.
    taken?: string[];
}

export interface ModProfiles {
    revision: number;
    profiles: ModProfile[];
    packages: ModPackage[];
    /// By profile: what keeps it from being played, the mod with which that is so, and whose files take the place of
    /// whose.
    reviews: Record<string, {issues: string[]; mod: string | null; overrides: string[]}>;
    /// An import can be finished only in the revision in which it was begun.
    pendingImports: {token: string; plan: ImportPlan | null; revision: number}[];
}

/// A file that a creator sends.
export interface UploadFile {
    name: string;
    kind: 'image' | 'video' | 'captions';
    mime: string;
    sizeBytes: number;
    sha256: string;
}

/// One that was chosen, with a small picture of it.
export interface UploadSelection {
    id: string;
    file: UploadFile;
    preview: string | null;
}

export interface Upload {
    id: string;
    /// Nothing when the file must be chosen again before bytes can be sent.
    selectionId: string | null;
    spaceId: string;
    projectId: string;
    file: UploadFile;
    assetId: string | null;
    phase: 'reserving' | 'uploading' | 'validating' | 'ready' | 'paused' | 'error' | 'needs-file' | 'confirmation';
    active: boolean;
    canCheckCompletion: boolean;
    transferredBytes: number;
    confirmedParts: number;
    error: string | null;
}

export interface UploadStatus {
    /// Nobody is known who may send something.
    needsIdentity: boolean;
    sessionTag?: string;
    operations: Upload[];
    selections: UploadSelection[];
    /// Why the core cannot write down how far it is.
    storageProblem?: string | null;
}

export interface Workspace {
    id: string;
    title: string;
}

/// What a workspace has of a project and did not publish yet.
export interface Draft {
    id: string;
    spaceId: string;
    projectId: string;
    kind: UploadFile['kind'];
    name: string;
    state: string;
}

/// A preview as the service names it. The core takes exactly these.
export interface PreviewTarget {
    accountKey: string;
    listingId: string;
    publicationId: string;
    architecture: string;
    archiveBytes: number;
    version: string;
    originalDataRequired: boolean;
}

/// A build of a game to come that the player may try.
export interface Preview {
    title: string;
    instructions: string;
    target: PreviewTarget;
}

export type PreviewStatus = 'unsupported' | 'available' | 'installed' | 'damaged' | 'running';

export interface PreviewProgress {
    publicationId: string;
    phase: 'verifying' | 'downloading' | 'extracting' | 'preparing-repair' | 'checking-access' | 'restoring';
    done: number;
    /// 0 while nothing is counted.
    total: number;
}

export interface PreviewResult {
    state: 'already-installed' | 'installed' | 'repaired';
    /// Where the files lie that repairs have moved aside.
    backupFolder?: string;
}

/// An earlier preview on this computer.
export interface SaveSource {
    publicationId: string;
    version: string;
}

export interface PreviewSave {
    path: string;
    destination: string;
    bytes: number;
    sha256: string;
    /// Whether its place in the other preview is free.
    state: 'ready' | 'existing' | 'blocked' | 'packaged';
}

/// A change of the marketplace that was sent from this computer. Without a receipt it is in doubt.
export interface MarketplaceRequest {
    requestKey: string;
    action: string;
    createdAt: number;
    receipt?: {state: string | null; draftNumber: number | null};
}

/// What a listing says.
export interface ListingForm {
    document: {
        title: string;
        summary: string;
        description: string;
        type: string;
        languages: string;
        licenseSummary: string;
        supportProjectId: string;
        platforms: string[];
        projects: string[];
        compatibility: {projectId: string; versions: string}[];
        originalData: {required: boolean; instructions: string; sourceUrl: string};
    };
    evidence: {basis: string; rightsHolder: string; permissionScope: string; links: string};
}

/// A listing's text while it is written, and the version that it began with.
export interface ListingDraft {
    base: {ownershipRevision: number; spaceRevision: number; revision?: number; form: ListingForm};
    form: ListingForm;
}

/// What an editor begins with. The service's own answers are `space` and `item`.
export interface EditorContext {
    space: unknown;
    item: unknown;
    /// Missing when the listing cannot be changed.
    local?: {
        /// Missing when this computer cannot keep a text.
        lease?: string;
        state: 'ready' | 'pending' | 'ownership-changed' | 'unavailable';
        snapshot?: ListingDraft;
        savedAt?: number;
    };
}

/// The listing that a build is for, as it was when its package was chosen.
export interface ListingTarget {
    accountKey: string;
    spaceId: string;
    listingId: string;
    listingRevision: number;
    ownershipRevision: number;
}

/// A picture or film that the player shows on the own profile.
export interface ProfileItem {
    id: string;
    title: string;
    audience: Audience;
}

export type Audience = 'public' | 'friends' | 'private';

export interface OwnProfile {
    /// By which the service knows the pictures.
    profile: string;
    images: ProfileItem[];
    films: ProfileItem[];
    /// Part of the films' addresses.
    sessionTag: string;
}

export type ProfileChange = {accountKey: string; id: string} & (
    | {operation: 'add'; title: string; audience: Audience; image: string}
    | {operation: 'remove'}
);

/// A range of a recording, as it is to stand on the profile. The id is the page's: by it the service knows a second try.
export interface VideoDetails extends ProfileItem {
    start: number;
    length: number;
    description: string;
    /// The player may share it.
    rights: boolean;
}

export type OverlayShortcut = 'ctrl-shift-k' | 'ctrl-shift-o' | 'alt-shift-k';

export interface OverlayStatus {
    config: {enabled: boolean; shortcut: OverlayShortcut};
    /// The keys are the launcher's now.
    registered: boolean;
    error: string | null;
    supported: boolean;
    /// The next press attaches the window in front.
    awaitingWindow: boolean;
    attachedWindow: string | null;
}

export interface OverlayContext {
    playing: {gameId: string; title: string; seconds: number; attached: boolean; launched: boolean} | null;
    shortcut: OverlayShortcut;
    preview: boolean;
    ended: boolean;
}

/// The note that the player pins above a game. Only the pages know what is in it; the core keeps it.
export interface Panel {
    gameId: string;
    title: string;
    body: string;
    /// Counts up without minutes, else down from them.
    timer: {start: number; minutes: number} | null;
    /// Of its ground, in percent.
    opacity: number;
}

/// A picture or film of a game, as this computer keeps it.
export interface Capture {
    id: string;
    kind: 'screenshot' | 'recording' | 'replay';
    gameId: string;
    title: string;
    createdAt: string;
    seconds: number;
    audio: boolean;
    bytes: number;
    markers: number[];
}

/// Seconds from the start of a film.
export interface ClipRange {
    start: number;
    end: number;
}

/// How a recording or replay buffer is wanted.
export interface FilmOptions {
    audio: boolean;
    replaySeconds: 30 | 60 | 120;
}

/// The recording or replay buffer, if one runs, and what else captures.
export interface RecordStatus extends FilmOptions {
    installed: boolean;
    installing: boolean;
    /// How the last capture went.
    message: string;
    screenshotBusy: boolean;
    audioSupported: boolean;
    mode: 'recording' | 'replay' | null;
    phase: 'armed' | 'capturing' | 'paused' | null;
    /// Recorded so far; of a replay buffer, what can be saved.
    seconds: number;
}

/// Of an attached window only the title; of a preview and a game that has ended nothing but that.
export interface OverlayOverview {
    preview?: true;
    ended?: true;
    title?: string;
    achievements?: {
        id: string;
        title: string;
        description: string;
        spoiler: boolean;
        unlocked: boolean;
        saveProgress: {current: number; target: number} | null;
    }[];
    progressMessage?: string | null;
    release?: {name: string; tag: string; body: string; publishedAt: string} | null;
    /// What the game itself has to say.
    pluginPanels?: {title: string; body: string; conversationHandle?: string}[];
}

/// What another program needs to talk to the launcher.
export interface ToolAccess {
    id: string;
    port: number;
    token: string;
}
