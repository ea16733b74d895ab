// What pages can ask of the program and what it answers, as its own tables tell: `page-types` writes this file.
// What a member means stands beside the C++ type of that name.

export type Access = {
    id: string;
    port: number;
    token: string;
};

export type AccountStatus = {
    phase: AccountStatusPhase;
    accountKey: string | null;
    displayName: string | null;
    remembered: boolean;
    pending: boolean;
    error: string | null;
    errorCode?: string;
    awaitsService: boolean;
};

export type AccountStatusPhase = 'signed-in' | 'offline' | 'checking' | 'signed-out' | 'error' | 'waiting';

export type Achievement = {
    id: string;
    title: string | null;
    description: string | null;
    spoiler: boolean;
    unlocked: boolean;
    saveProgress: SaveProgress | null;
};

export type ActionForAll = 'pause_all' | 'resume_all' | 'recover_selected';

export type ActiveSession = {
    gameId: string;
    title: string;
    targetPid: number;
    targetHwnd: number;
    backend: string;
    qualityPreset: QualityPreset;
    renderScalePercent: number;
    captureSize: number[];
    outputSize: number[];
    framesUpscaled: number;
    fps: number;
    gpuPassMs: number;
    foregroundActive: boolean;
    lastError: string | null;
} & LiveTuning;

export type Activity = {
    totalSeconds: number;
    launches: number;
    lastPlayed: number;
    lastSessionSeconds: number;
    sessions: PlaySession[];
};

export type Area = {
    position: Position;
    size: Size;
};

export type ArtworkKind = 'card' | 'hero' | 'background' | 'logo';

export type Asset = {
    id: string;
    kind: 'image' | 'video' | 'captions';
    sha256: string;
    sizeBytes: number;
    metadata: Metadata;
};

export type AttachedGame = {
    attached: boolean;
    title: string;
};

export type BackupAction = 'export' | 'preview' | 'restore';

export type Begin = {
    selectionId: string;
    spaceId: string;
    projectId: string;
};

export type BulkEdit = 'tag' | 'hidden' | 'backlog' | 'favorite' | 'wishlist' | 'collection';

export type CacheAction = 'save' | 'status' | 'cancel' | 'remove' | 'unkeep' | 'clear' | 'summary';

export type CacheAnswer = CopyStatus | CacheSummary | Released;

export type CacheSummary = {
    bytes: number;
    reservedBytes: number;
    byteLimit: number;
    chunks: number;
    chunkLimit: number;
    documents: number;
    kept: string[];
};

export type ChannelAction = 'install-testing' | 'use-testing' | 'use-stable' | 'remove-testing';

export type ChartsView = 'history' | 'document';

export type ChatScreen = 'friends' | 'messages';

export type ChatTarget = {
    screen: ChatScreen;
    handle: string;
};

export type ChatWindowContext = {
    offline: boolean;
    accountKey: string | null;
    connectionTag: string | null;
    target: ChatTarget;
    revision: number;
    libraryOpen: boolean;
};

export type Choice = {
    id: string;
    version: string | null;
    enabled: boolean;
    plugins?: string[];
};

export type ClipRange = {
    start: number;
    end: number;
};

export type Collection = {
    id: string;
    name: string;
    color: 'violet' | 'amber' | 'mint' | 'blue' | 'rose';
    rules: CollectionRules | null;
};

export type CollectionHandoff = {
    id: string;
    ownerTag: string;
};

export type CollectionRules = {
    installed: boolean;
    favorite: boolean;
    unplayed: boolean;
    platform: string;
    kind: string;
    backlog: '' | 'playing' | 'on-hold' | 'unplayed' | 'completed';
    tag: string;
};

export type CommunityGroupTarget = {
    groupId: string;
    section: CommunitySection;
    itemId: string;
};

export type CommunitySection = 'overview' | 'posts' | 'events';

export type Component = {
    id: string;
    label: string;
    files: string[];
    plugins: string[];
};

export type Config = {
    enabled: boolean;
    shortcut: Shortcut;
};

export type Context = {
    playing: Playing | null;
    shortcut: Shortcut;
    preview: boolean;
    ended: boolean;
};

export type CopyResult = {
    copied: number;
    kept: number;
};

export type CopyState = {
    hash: string;
    sizeBytes: number;
    cachedBytes: number;
    complete: boolean;
    kept: boolean;
    capturedAt: string | null;
};

export type CopyStatus = {
    transport: Transport;
    downloading: boolean;
} & CopyState;

export type Creator = {
    id: string;
    title: string;
    slug: string | null;
};

export type Dependency = {
    repository: string;
    releaseId: number;
    assetId: number;
    name: string;
    bytes: number;
    url: string;
    sha256: string;
    requiredTag: string;
    module: string;
};

export type DesktopApiPanel = {
    body: string;
    conversationHandle?: string;
    title: string;
};

export type Discovery = {
    includeDevelopment: boolean;
    useLibraryInterests: boolean;
    matches: Record<string, DiscoveryMatch>;
    managedOnly: boolean;
    platform: string;
    systems: string[];
    genres: string[];
    excludedGenres: string[];
    excludedTags: string[];
    tagExcludedProjects: string[];
    queue: string[];
    cursor: number;
    visited: string[];
    batch: number;
    startedAt: number;
};

export type DiscoveryAction =
    | 'start'
    | 'next'
    | 'back'
    | 'ignore'
    | 'follow'
    | 'wishlist'
    | 'restore'
    | 'clear-history';

export type DiscoveryMatch = {
    genre: boolean;
    system: boolean;
};

export type DiscussionTarget = {
    threadId: string;
    postId: string | null;
};

export type DlssTarget = {
    relativePath: string;
    fileName: string;
    featureLabel: string;
    bytes: number;
    currentSha256: string;
    isX64: boolean;
    sdkReplacementAvailable: boolean;
    alreadyLatest: boolean;
};

export type Document = {
    schemaVersion: number;
    projectId: string;
    capturedAt: string;
    galleries: Gallery[];
    nextCursor: string | null;
};

export type DownloadsAction = 'pause' | 'resume' | 'cancel';

export type DownloadsStatus =
    | 'queued'
    | 'scheduled'
    | 'downloading'
    | 'verifying'
    | 'extracting'
    | 'activating'
    | 'paused'
    | 'complete'
    | 'cancelled'
    | 'failed';

export type DraftEdit = 'save' | 'remove';

export type DuringPlay = 'inherit' | 'allow' | 'pause';

export type EntryView = {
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
    recordedBytes: number;
    packageVersion?: string;
};

export type ExecutableBinding = {
    executable: string;
    sha256: string;
    assetId: number | null;
};

export type FileInfo = {
    name: string;
    kind: 'image' | 'video' | 'captions' | 'zip';
    mime: string;
    sizeBytes: number;
    sha256: string;
};

export type Folder =
    | 'home'
    | 'data'
    | 'config'
    | 'cache'
    | 'desktop'
    | 'document'
    | 'download'
    | 'audio'
    | 'picture'
    | 'public'
    | 'template'
    | 'video';

export type Footprint = {
    version: string;
    role: string;
    packageBytes: number;
    otherBytes: number;
};

export type Forget = {
    id: string;
};

export type Gallery = {
    id: string;
    spaceId: string;
    projectId: string;
    number: number;
    publishedAt: string;
    creator: Creator;
    document: MediaSelection;
    assets: Asset[];
    contentVersion: string;
};

export type GameArtwork = {
    hero: string | null;
    background: string | null;
    logo: string | null;
    title: string | null;
};

export type GameEnhancerSettings = {
    autoAttachUpscaler: boolean;
    qualityPreset: QualityPreset | null;
    sharpness: number | null;
    dlssUpgradedVersion: string | null;
    upgradedAt: number | null;
    experimentalPackSource: string | null;
    experimentalAppliedAt: number | null;
    experimentalTuning: Tuning;
};

export type GameOver = {
    ended: boolean;
};

export type GamePreferences = {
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
    backlog: '' | 'playing' | 'on-hold' | 'unplayed' | 'completed';
    cover: string | null;
    artwork?: GameArtwork;
    pinned: boolean;
    tags: string[];
    seenRelease: string;
};

export type GameProgressStatus = {
    checkedAt: number;
    filesFound: number;
    validFiles: number;
    message: string;
    source: string | null;
    goalProgress: Record<string, number>;
};

export type GameStorage = {
    location: string;
    locations: LibraryView[];
    movement: Movement | null;
    portableBackup: boolean;
    earlierFiles?: string;
    areEarlierFilesAway?: boolean;
    areEarlierFilesSettled?: boolean;
    replacedFiles?: string;
    leftByRepairs?: string[];
    leftByMoves?: string[];
    savesElsewhere?: string[];
};

export type GpuProfile = {
    rtxVsr: boolean;
    highPerformanceGpu: boolean;
    webgpuEnabled: boolean;
    unlockFrameRate: boolean;
    backgroundThrottle: boolean;
    upscalerTier: UpscalerTier;
    qualityPreset: QualityPreset;
    sharpness: number;
    autoAttachUpscaler: boolean;
    neuralPreset: NeuralPreset;
    neuralIntensity: number;
    neuralLocalTone: number;
    neuralStructure: number;
    neuralSkinHudProtect: number;
    splitCompare: boolean;
};

export type GuideEditionTarget = {
    id: string;
    edition: number | null;
};

export type Hardware = {
    adapterName: string;
    vendor: string;
    vendorId: number;
    deviceId: number;
    vramMb: number;
    architecture: string;
    dlss5Capable: boolean;
    dlss4Capable: boolean;
    frameGenCapable: boolean;
    wgcD3d11Supported: boolean;
    ngxDriver: NgxStatus;
    streamlineSdk: StreamlineStatus;
    recommendedTier: UpscalerTier;
    activeBackendLabel: string;
};

export type History = {
    version: number;
    initialized: boolean;
    seen: string[];
    items: Notice[];
    enabled: Record<'achievements' | 'downloads' | 'updates', boolean>;
    supportAlerts: boolean;
    discussionAlerts: boolean;
    messageAlerts: boolean;
};

export type InboxSource =
    | 'creators'
    | 'discussions'
    | 'calendar'
    | 'wishlist'
    | 'workshop'
    | 'workshop-replies'
    | 'groups'
    | 'friends'
    | 'guide-reviews'
    | 'play-invitations'
    | 'playtests'
    | 'testlab-replies'
    | 'testlab-decisions'
    | 'testlab-builds';

export type InstallResult = {
    publicationId: string;
    version: string;
    state: PreviewsOutcome;
    installedBytes: number;
    backupFolder?: string;
};

export type IntegrityResult = {
    checked: number;
    healthy: number;
    missing: string[];
    changed: string[];
};

export type Item = {
    assetId: string;
    kind: 'image' | 'video';
    caption: string;
    context: string;
    platform: string;
    build: string;
    language: string;
    sourceUrl: string;
    credit: string;
    spoiler: boolean;
    audience: 'general' | 'unrated' | 'mature';
    warnings: ('gore' | 'sexual' | 'violence' | 'flashing')[];
    category?: string;
    posterId?: string;
    captions?: Track[];
};

export type Job = {
    id: string;
    gameId: string;
    title: string;
    release: ReleaseInfo;
    asset: ReleaseAsset;
    status: DownloadsStatus;
    downloaded: number;
    reused?: number;
    total: number;
    speed: number;
    progress: number;
    error: string;
    wait?: Wait;
    createdAt: number;
    origin: Origin;
    retry: RetryState;
    adoptionSource?: string;
};

export type Kind = 'screenshot' | 'recording' | 'replay';

export type LanguagePack = {
    file: string;
    name: string;
    localName: string;
};

export type Languages = {
    languages: LanguagePack[];
    current: string;
    revision: string;
    shared: boolean;
};

export type Layout = {
    view: 'grid' | 'list';
    sort: 'title' | 'recent' | 'added' | 'playtime';
    density: 'comfortable' | 'compact';
    homeShelves: string[];
    collections: PortableCollection[];
};

export type LibrarySection =
    | 'library'
    | 'mods'
    | 'downloads'
    | 'settings'
    | 'profile'
    | 'play-next'
    | 'favorites'
    | 'group-chats'
    | 'add-game'
    | 'web-browser'
    | 'web-neural-arena';

export type LibraryTarget =
    | {screen: 'people'; value: string}
    | {screen: 'game'; value: string}
    | {screen: 'game-rtx'; value: string}
    | {screen: 'guides'; value: string}
    | {screen: 'creator'; value: string}
    | {screen: 'catalogue-creator'; value: string}
    | {screen: 'section'; value: LibrarySection}
    | {screen: 'playtest-invitation'; value: PlaytestInvitationTarget}
    | {screen: 'playtest-round'; value: PlaytestRoundTarget}
    | {screen: 'private-preview'; value: string}
    | {screen: 'workshop-pack'; value: WorkshopPackTarget}
    | {screen: 'marketplace-search'; value: Record<string, string>}
    | {screen: 'workshop-collection'; value: WorkshopCollectionTarget}
    | {screen: 'library-collection'; value: CollectionHandoff}
    | {screen: 'community-group'; value: CommunityGroupTarget}
    | {screen: 'guide-edition'; value: GuideEditionTarget}
    | {screen: 'discussion'; value: DiscussionTarget}
    | {screen: 'inbox'; value: InboxSource};

export type LibraryView = {
    id: string;
    path: string;
    available: boolean;
    freeBytes: number | null;
    totalBytes: number | null;
    recordedBytes: number;
};

export type Listing = {
    items: ListingItem[];
    limit: number;
    olderIn?: string;
};

export type ListingItem = {
    id: string;
    kind: Kind;
    gameId: string;
    title: string;
    createdAt: string;
    seconds: number;
    audio: boolean;
    bytes: number;
    markers: number[];
};

export type ListingTarget = {
    accountKey: string;
    spaceId: string;
    listingId: string;
    listingRevision: number;
    ownershipRevision: number;
    format?: string;
};

export type LiveTuning = {
    sharpness: number;
    neuralPreset: NeuralPreset;
    neuralIntensity: number;
    neuralLocalTone: number;
    neuralStructure: number;
    neuralSkinHudProtect: number;
    splitCompare: boolean;
};

export type LoadOrder = {
    canUndo: boolean;
    needsGameSetup: boolean;
    packs: LoadOrderItem[];
    pending: number;
    revision: string;
};

export type LoadOrderItem = {
    enabled: boolean;
    listingId: string;
    title: string;
    version: string;
};

export type LoadedPage = {
    transport: LoadedPageTransport;
} & Document;

export type LoadedPageTransport = {
    mode: Mode;
    capturedAt: string;
    warning: string | null;
};

export type LocalStatus = 'unsupported' | 'available' | 'installed' | 'damaged' | 'running';

export type ManageOverview = {
    defaultLocation: string;
    locations: LibraryView[];
    downloadCacheBytes: number;
    clearableCacheBytes: number;
    finishedDownloads: number;
};

export type MediaSelection = {
    items: Item[];
};

export type MenuModel = {
    ticket: string;
    active: boolean;
    signedIn: boolean;
    offline: boolean;
    update: SelfUpdateStatus | null;
    rows: Row[];
};

export type Metadata = {
    mime: string;
    width?: number;
    height?: number;
    duration?: number;
    hasAudio?: boolean;
    codec?: string;
    fastStart?: boolean;
    cueCount?: number;
    lastCueEnd?: number;
    thumbnail?: Thumbnail;
};

export type Mode = 'network' | 'cached' | 'cached-fallback' | 'unavailable' | 'idle';

export type ModsAction = 'subscribe' | 'update' | 'repair' | 'rollback' | 'unsubscribe';

export type ModsStatus =
    | 'queued'
    | 'installed'
    | 'needs-attention'
    | 'restored'
    | 'unsubscribed'
    | 'unsubscribed-local-copy-kept'
    | 'unsubscribed-game-absent-files-kept';

export type Move = {
    listingId: string;
    direction: MoveDirection;
};

export type MoveDirection = 'higher' | 'lower';

export type Movement = {
    state: string;
    bytesCopied: number;
    totalBytes: number;
    message: string;
    canCancel: boolean;
};

export type MusicState = 'available' | 'installed' | 'modified';

export type NeuralPreset = 'off' | 'natural' | 'balanced' | 'cinematic' | 'custom';

export type NgxStatus = {
    ngxCoreReady: boolean;
    ngxPath: string | null;
    driverDlls: string[];
    otaModelFamilies: string[];
};

export type NoGame = {
    preview: boolean;
};

export type Notice = {
    id: string;
    category: 'achievements' | 'downloads' | 'updates';
    gameId: string;
    title: string;
    message: string;
    createdAt: number;
    readAt: number;
};

export type NotificationsAction = 'read' | 'unread' | 'dismiss' | 'read-all' | 'category';

export type OfflineGame = {
    gameId: string;
    title: string;
    running: boolean;
};

export type OpenmwSnapshot = {
    version: number;
    revision: number;
    profiles: Profile[];
    packages: PackageView[];
    reviews: Record<string, Review>;
    pendingImports: PendingImport[];
};

export type Options = {
    audio?: boolean;
    replaySeconds?: number;
};

export type OrderChange = ({operation: 'move'} & Move) | ({operation: 'undo'} & UndoMove);

export type OrderUpdate = {
    revision: string;
    change: OrderChange;
};

export type Origin = 'manual' | 'on-launch' | 'automatic';

export type Outcome = {
    error: string | null;
};

export type OverlayOverview = {
    achievements: Achievement[];
    gameId: string;
    planGame: OverviewPlanGame | null;
    pluginPanels: DesktopApiPanel[];
    progressMessage: string | null;
    release: OverviewRelease | null;
    title: string;
    unlocked: number;
};

export type OverlayPanel = {
    gameId: string;
    title: string;
    body: string;
    timer: unknown;
    opacity: number;
};

export type OverlayStatus = {
    config: Config;
    registered: boolean;
    error: string | null;
    supported: boolean;
    awaitingWindow: boolean;
    attachedWindow: string | null;
};

export type OverviewPlanGame = {
    id: string;
    title: string;
};

export type OverviewRelease = {
    name: string;
    tag: string;
    body: string;
    publishedAt: string;
};

export type Pack = {
    publicationId: string;
    version: string;
    archiveSha256: string;
    archiveBytes: number;
};

export type PackFile = {
    fileName: string;
    role: PackRole;
    label: string;
    bytes: number;
    sha256: string;
};

export type PackRemoval = 'removed' | 'preservedLocalCopy' | 'alreadyAbsent';

export type PackRole =
    | 'dlss5-core'
    | 'optiscaler-proxy'
    | 'renodx-addon'
    | 'companion-upscaler'
    | 'config-ini';

export type PackStatus = {
    installed: boolean;
    sourceName: string;
    importedAt: number;
    hasDlss5Binary: boolean;
    hasOptiscalerProxy: boolean;
    hasRenodxAddon: boolean;
    files: PackFile[];
};

export type PackageVersion = {
    version: string;
    title: string;
    importedAt: number | null;
    plugins: string[];
};

export type PackageView = {
    id: string;
    title: string;
    gameId: string;
    version: string;
    provider: string;
    dependencies: string[];
    plugins: string[];
    versions: PackageVersion[];
};

export type PanelSnapshot = {
    panel: OverlayPanel;
    arranging: boolean;
};

export type Pause = {
    id: string;
};

export type PendingImport = {
    token: string;
    plan: Plan | null;
    revision: number;
};

export type Phase = 'armed' | 'capturing' | 'paused';

export type PinnedGame = {
    id: string;
    title: string;
    url: string;
    origin: string;
    category: 'WebGPU / 3D' | 'Cloud Gaming' | 'Emulator / Retro' | 'Indie Web';
    allowCrossOrigin: boolean;
    addedAt: number;
};

export type Plan = {
    token: string;
    title: string;
    format: string;
    components: Component[];
    warnings: string[];
    skippedFiles: number;
    profileId: string;
    modId: string | null;
    taken?: string[];
};

export type PlaySession = {
    startedAt: number;
    endedAt: number;
    seconds: number;
    exitCode: number | null;
    playSessionId?: string;
};

export type Playing = {
    gameId: string;
    title: string;
    seconds: number;
    attached: boolean;
    launched: boolean;
};

export type PlaytestInvitationTarget = {
    gameId: string;
    invitationId: string;
};

export type PlaytestRoundTarget = {
    gameId: string;
    campaignId: string;
};

export type PortableCollection = {
    id: string;
    name: string;
    color: 'violet' | 'amber' | 'mint' | 'blue' | 'rose';
    rules?: CollectionRules | null;
    games: string[];
};

export type Position = {
    x: number;
    y: number;
};

export type PreferencesDocument = {
    version: number;
    games: Record<string, GamePreferences>;
    collections: Collection[];
    activity: Record<string, Activity>;
    settings: Settings;
    wishlistOrder: string[];
    discovery: Discovery;
};

export type PreparationStatus = {
    gameId: string;
    status: PreparationStatusKind;
    seconds: number;
    message: string;
};

export type PreparationStatusKind = 'preparing' | 'complete' | 'failed';

export type PreviewsOutcome = 'already-installed' | 'installed' | 'repaired';

export type PreviewsSelection = {
    path: string;
    sha256: string;
    bytes: number;
};

export type PreviewsTarget = {
    accountKey: string;
    listingId: string;
    publicationId: string;
    architecture: string;
    archiveBytes: number;
    version: string;
    originalDataRequired: boolean;
};

export type Profile = {
    id: string;
    name: string;
    gameId: string;
    mods: Choice[];
};

export type ProfileChange =
    | ({action: 'save'} & SaveProfile)
    | ({action: 'select'} & SelectProfile)
    | ({action: 'remove'} & RemoveProfile);

export type ProfileImages = {
    profile: string;
    accountKey: string;
};

export type ProfileMedia = ({kind: 'images'} & ProfileImages) | ({kind: 'video'} & ProfileVideo);

export type ProfileVideo = {
    id: string;
    accountKey: string;
};

export type ProfileView = {
    id: string;
    name: string;
    arguments: string;
    workingDirectory: string | null;
    needsReview: boolean;
};

export type ProfilesView = {
    binding: ExecutableBinding;
    selected: string | null;
    defaultArguments: string;
    defaultWorkingDirectory: string | null;
    profiles: ProfileView[];
};

export type ProgressSnapshot = {
    unlocked: Record<string, Record<string, Unlock>> | null;
    sources: Record<string, string> | null;
    status: Record<string, GameProgressStatus> | null;
    scanning: boolean;
    cloudMessage: string;
};

export type QualityPreset = 'native-aa' | 'ultra-quality' | 'quality' | 'balanced' | 'performance';

export type Query = {
    q?: string;
    game?: string;
    source?: string;
    page?: number;
    id?: string | null;
};

export type QueuedUpdates = {
    queued: number;
    skipped: number;
    held: number;
};

export type RecordStatus = {
    armed: boolean;
    audio: boolean;
    audioSupported: boolean;
    installed: boolean;
    installing: boolean;
    message: string;
    mode: Kind | null;
    phase: Phase | null;
    recording: boolean;
    replaySeconds: number;
    screenshotBusy: boolean;
    seconds: number;
};

export type Recovery = 'list' | 'check' | 'retry' | 'remove';

export type RecoveryPick = {
    id: string;
    status: string;
    downloaded: number;
    createdAt: number;
};

export type Registry = {
    entries: Record<string, Subscription>;
};

export type Release = {
    id: string;
};

export type ReleaseAsset = {
    id: number;
    name: string;
    size: number;
    url: string;
    sha256: string | null;
    managed: boolean;
    integritySource: string;
    dependency: Dependency | null;
};

export type ReleaseCheckSummary = {
    checked: number;
    available: number;
    errors: string[];
};

export type ReleaseInfo = {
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
    newerTag?: string;
};

export type Released = {
    released: boolean;
};

export type RemoteInstallView = {
    enabled: boolean;
    label: string | null;
    until: number | null;
    default_label?: string;
};

export type RemoveProfile = {
    id: string;
};

export type Resume = {
    id: string;
    selectionId?: string | null;
};

export type RetryState = {
    attempts: number;
    nextAt: number;
};

export type Review = {
    issues: string[];
    mod?: string;
    overrides: string[];
};

export type Revisions = {
    discoveryOwner: string;
    notifications: number;
    entries: number;
    preferences: number;
    downloads: number;
};

export type Row = {
    id: string;
    label: string;
    enabled: boolean;
    separator: boolean;
    children: Row[];
};

export type RunningGame = {
    canShareGame: boolean;
    gameId: string;
    pid: number;
    startedAt: number;
    seconds: number;
};

export type Save = {
    path: string;
    destination: string;
    bytes: number;
    sha256: string;
    state: SaveState;
};

export type SaveProfile = {
    id?: string | null;
    name: string;
    arguments: string;
    workingDirectory?: string | null;
};

export type SaveProgress = {
    current: number;
    target: number;
};

export type SaveSource = {
    publicationId: string;
    version: string;
};

export type SaveState = 'ready' | 'existing' | 'blocked' | 'packaged';

export type ScanReport = {
    gameId: string;
    executable: string;
    scanRoot: string;
    settings: GameEnhancerSettings;
    recommendedMode: string;
    recommendedSummary: string;
    antiCheatDetected: string[];
    dllUpgradeAllowed: boolean;
    dlssTargets: DlssTarget[];
    upgradableCount: number;
    alreadyLatestCount: number;
    otherUpscalers: string[];
    backupPresent: boolean;
    backedUpFiles: number;
    streamlineSdkReady: boolean;
    streamlineSdkReviewed: boolean;
    streamlinePinnedVersion: string;
    experimentalPack: PackStatus;
    experimentalAllowed: boolean;
    experimentalActive: boolean;
    experimentalDeployedFiles: number;
};

export type Screen = {
    name: string | null;
    size: Size;
    position: Position;
    workArea: Area;
    scaleFactor: number;
};

export type SelectProfile = {
    id?: string | null;
};

export type SelectionView = {
    id: string;
    file: FileInfo;
    preview: string | null;
};

export type SelfUpdateStatus = {
    channel: string;
    currentVersion: string;
    status: Step;
    automatic: boolean;
    version: string | null;
    notes: string;
    downloaded: number;
    total: number | null;
    checkedAt: number | null;
    error: string | null;
    errorCode?: string;
    restartBlocked: string | null;
    offline: boolean;
};

export type SessionState = {
    upscaler: UpscalerStatus;
    profile: GpuProfile;
    targetAvailable: boolean;
    targetGameId: string | null;
    targetTitle: string | null;
    attachedToCurrent: boolean;
};

export type Settings = {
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
};

export type Shortcut = 'ctrl-shift-k' | 'ctrl-shift-o' | 'alt-shift-k';

export type ShortcutAction = 'create' | 'remove' | 'forget';

export type ShortcutLocation = 'desktop' | 'start-menu';

export type ShortcutStatus = 'absent' | 'ready' | 'missing' | 'changed';

export type Shown = NoGame | GameOver | AttachedGame | OverlayOverview;

export type Size = {
    width: number;
    height: number;
};

export type Snapshot = {
    discoveryOwner: string;
    notifications: History | null;
    notificationWarning: string | null;
    automaticProgress: ProgressSnapshot;
    entries: EntryView[] | null;
    preferences: PreferencesDocument | null;
    running: RunningGame[];
    downloads: Job[] | null;
    releases: Record<string, ReleaseInfo> | null;
    warning: string | null;
    storage: string;
    preparations: PreparationStatus[];
    webGaming: WebGamingView;
    revisions?: Revisions;
    downloadsWait?: Wait;
};

export type Stamp = {
    accountKey: string;
    revision: number;
    generation: string | null;
};

export type Step =
    | 'idle'
    | 'checking'
    | 'current'
    | 'downloading'
    | 'ready'
    | 'installing'
    | 'paused'
    | 'error'
    | 'offline';

export type StreamlineFeature =
    | 'dlss-super-resolution'
    | 'nis-spatial'
    | 'reflex-low-latency'
    | 'pcl-telemetry'
    | 'deep-dvc-vibrance'
    | 'dlss-frame-generation'
    | 'dlss-ray-reconstruction'
    | 'nv-perf'
    | 'direct-sr'
    | 'dlss5-neural-rendering';

export type StreamlineStatus = {
    sdkDir: string;
    pinnedVersion: string;
    installedVersion: string | null;
    receiptVerified: boolean;
    installing: boolean;
    interposerPresent: boolean;
    interposerLoaded: boolean;
    exportedSymbols: string[];
    stagedPlugins: string[];
    stagedFeatures: StreamlineFeature[];
};

export type Subscription = {
    subscribed: boolean;
    version: string | null;
    status: ModsStatus;
    checkedAt: number;
    error: string | null;
};

export type SubscriptionView = {
    listingId: string;
    title: string;
    current: Pack | null;
    pendingPublicationId?: string;
    removing: boolean;
    status: WorkshopStatus;
    conflict: string | null;
    nextCheckAt: number;
    versionHeld: boolean;
    arrivedBytes?: number;
    changing: boolean;
};

export type SyncAction = 'auto' | 'pause' | 'inspect' | 'use-cloud' | 'use-device';

export type SyncState =
    | 'off'
    | 'on'
    | 'offline'
    | 'signed-out'
    | 'unavailable'
    | 'cleared'
    | 'conflict'
    | 'changed';

export type SyncStatus = {
    state: SyncState;
    active: boolean;
    refreshed: boolean;
    stamp: Stamp | null;
    hasCloudLayout: boolean;
};

export type Target = {
    kind: string;
    label?: string | null;
};

export type TestingRelease = {
    version: string;
    downloadBytes: number;
    source: string;
};

export type Thumbnail = {
    sha256: string;
    sizeBytes: number;
    mime: string;
    width: number;
    height: number;
};

export type Track = {
    assetId: string;
    language: string;
    label: string;
};

export type Transport = {
    mode: Mode;
    warning: string | null;
};

export type Tuning = {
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
};

export type UndoMove = {
};

export type Unlock = {
    detectedAt: number;
    adapterId: string;
    adapterVersion: number;
    saveSha256: string;
};

export type UpdateMode = 'manual' | 'on-launch' | 'automatic' | 'priority';

export type UpdatePolicy = {
    mode: UpdateMode;
    hold: boolean;
    duringPlay: DuringPlay;
};

export type UploadView = {
    id: string;
    selectionId: string | null;
    spaceId: string;
    projectId: string;
    file: FileInfo;
    assetId: string | null;
    phase: 'reserving' | 'uploading' | 'validating' | 'ready' | 'paused' | 'error' | 'needs-file' | 'confirmation';
    active: boolean;
    canCheckCompletion: boolean;
    transferredBytes: number;
    confirmedParts: number;
    error: string | null;
};

export type UploadsAction =
    | ({action: 'begin'} & Begin)
    | ({action: 'resume'} & Resume)
    | ({action: 'pause'} & Pause)
    | ({action: 'forget'} & Forget)
    | ({action: 'release'} & Release);

export type UploadsStatus = {
    needsIdentity: boolean;
    sessionTag?: string;
    operations: UploadView[];
    selections: SelectionView[];
    storageProblem?: string;
};

export type UpscalerStatus = {
    hardware: Hardware;
    active: ActiveSession | null;
};

export type UpscalerTier = 'auto' | 'dlss5-neural' | 'dlss4-transformer' | 'spatial-fsr' | 'native-only';

export type VideoDetails = {
    id: string;
    start: number;
    length: number;
    title: string;
    description: string;
    audience: 'public' | 'friends' | 'private';
    rights: boolean;
};

export type View = {
    windowLabel: string;
    label: string;
};

export type Visit = {
    url: string;
    origin: string;
    title: string;
    visitedAt: number;
};

export type Wait = 'play' | 'offline' | 'hours' | 'hold' | 'older' | 'policy' | 'retry';

export type WebGamingView = {
    profile: GpuProfile;
    activeFlags: string;
    pinnedGames: PinnedGame[];
    history: Visit[];
    browserRunning: boolean;
    playground: string;
    upscaler: UpscalerStatus | null;
    noWindowAt?: number;
};

export type WorkKind = 'backup' | 'restore' | 'move' | 'preparation' | 'testing' | 'libraries';

export type WorkState = 'running' | 'complete' | 'cancelled' | 'failed';

export type WorkStatus = {
    gameId: string;
    kind: WorkKind;
    state: WorkState;
    began: number;
    seconds: number;
    done: number;
    total: number;
    message: string;
    file: string;
    operation: string;
    canCancel: boolean;
    isWaiting: boolean;
};

export type WorkshopCollectionTarget = {
    id: string;
    revision: number;
};

export type WorkshopPackTarget = {
    spaceId: string;
    listingId: string;
};

export type WorkshopStatus =
    | 'pending'
    | 'installed'
    | 'publicationHeld'
    | 'compatibilityHeld'
    | 'gameBusy'
    | 'locationChanged'
    | 'downloadsPaused'
    | 'retry'
    | 'removing'
    | 'removalHeld';

export type Commands = {
    back_up_game_files: (args: {gameId: string}) => string | null;
    back_up_portable_game: (args: {gameId: string}) => string | null;
    bulk_library_edit: (args: {ids: string[]; action: BulkEdit; value: string}) => number;
    cancel_library_move: (args: {gameId: string}) => null;
    cancel_preparation: (args: {gameId: string}) => null;
    cancel_workshop_pending_install: (args: {
        listingId: string;
        installedPublicationId: string;
        pendingPublicationId: string;
    }) => null;
    change_game_launch_profile: (args: {
        gameId: string;
        expected: ExecutableBinding;
        change: ProfileChange;
    }) => ProfilesView;
    change_library_shortcut: (args: {gameId: string; location: ShortcutLocation; action: ShortcutAction}) => null;
    change_openttd_channel: (args: {action: ChannelAction}) => string;
    chart_request: (args: {action: ChartsView; kind: string; period: string; snapshot?: string | null}) => unknown;
    chart_thumbnail: (args: {thumbnail: string}) => string;
    check_all_updates: () => ReleaseCheckSummary;
    check_followed_releases: () => ReleaseCheckSummary;
    check_game_progress: () => null;
    check_release: (args: {gameId: string}) => ReleaseInfo;
    check_workshop_requirements: (args: {listingId: string; publicationId: string; archiveSha256: string}) => null;
    choose_cover: (args: {gameId: string; role?: ArtworkKind | null}) => null;
    choose_creator_image: () => string | null;
    choose_game_cartridge: (args: {gameId: string}) => number | null;
    choose_lamborghini_rom: () => number | null;
    choose_launch_profile_folder: () => string | null;
    choose_library_storage: () => null;
    choose_marketplace_zip: (args: {target: ListingTarget}) => SelectionView | null;
    choose_profile_avatar: () => string | null;
    choose_progress_source: (args: {gameId: string; reset: boolean}) => null;
    choose_project_media: () => SelectionView | null;
    choose_working_directory: (args: {gameId: string; reset: boolean}) => null;
    clear_downloads: () => null;
    close_friends_chat: () => null;
    close_launcher_window: () => null;
    cloud_saves_request: (args: {action: string; data: unknown}) => unknown;
    collectible_request: (args: {action: string; data: unknown}) => unknown;
    community_group_request: (args: {action: string; data: unknown}) => unknown;
    community_mod_catalogue: (args: {query: Query}) => unknown;
    confirm_workshop_feedback_access: (args: {listingId: string; publicationId: string; accountKey: string}) => unknown;
    control_download: (args: {id: string; action: DownloadsAction}) => null;
    control_downloads: (args: {action: ActionForAll; selection?: RecoveryPick[] | null}) => number;
    create_collection: (args: {name: string; color: string}) => Collection;
    creator_request: (args: {action: string; data: unknown}) => unknown;
    curator_request: (args: {action: string; data: unknown}) => unknown;
    delete_collection: (args: {id: string}) => null;
    desktop_api_connect: (args?: {gameId?: string | null}) => Access;
    desktop_api_disconnect: (args?: {id?: string | null}) => null;
    discovery_action: (args: {
        action: DiscoveryAction;
        gameId?: string | null;
        expectedOwner?: string | null;
        refreshedTags?: string[] | null;
        tagExcludedProjects?: string[] | null;
    }) => null;
    end_operation: (args: {name: string}) => null;
    exe_rtx_apply_dlss_upgrade: (args: {gameId: string}) => ScanReport;
    exe_rtx_apply_experimental_pack: (args: {gameId: string}) => ScanReport;
    exe_rtx_import_experimental_pack: (args: {gameId: string; pickFolder?: boolean | null}) => ScanReport | null;
    exe_rtx_inspect: (args: {gameId: string}) => ScanReport;
    exe_rtx_remove_experimental_pack: (args: {gameId: string}) => ScanReport;
    exe_rtx_restore_original_dlls: (args: {gameId: string}) => ScanReport;
    exe_rtx_save_experimental_tuning: (args: {gameId: string; tuning: Tuning}) => ScanReport;
    exe_rtx_set_auto_upscale: (args: {
        gameId: string;
        enabled: boolean;
        qualityPreset?: QualityPreset | null;
        sharpness?: number | null;
    }) => ScanReport;
    export_backup: () => boolean;
    export_game_capture: (args: {
        id: string;
        gameId: string;
        videos: boolean;
        includeDestination?: boolean | null;
        clip?: ClipRange | null;
    }) => unknown;
    files_to_replace: (args: {gameId: string}) => string[];
    forum_request: (args: {action: string; data: unknown}) => unknown;
    friend_request: (args: {action: string; data: unknown}) => unknown;
    game_language: (args: {gameId: string}) => Languages;
    game_launch_profiles: (args: {gameId: string}) => ProfilesView;
    game_library_storage: (args: {gameId: string}) => GameStorage;
    game_work: () => WorkStatus[];
    guide_request: (args: {action: string; data: unknown}) => unknown;
    hub_request: (args: {action: string; data: unknown}) => unknown;
    import_backup: () => string;
    import_executable: (args?: {
        gameId?: string | null;
        title?: string | null;
        autoEnableRtx?: boolean | null;
    }) => EntryView | null;
    install_diablo_shareware: () => string;
    install_marketplace_preview: (args: {
        target: PreviewsTarget;
        verifyOnly?: boolean | null;
        repair?: boolean | null;
    }) => InstallResult;
    install_rigel_shareware: () => string;
    install_workshop_pack: (args: {
        listingId: string;
        publicationId: string;
        listingTitle?: string | null;
        overlapToken?: string | null;
        collectionPin?: boolean | null;
        repair?: boolean | null;
        restoreFromPublicationId?: string | null;
    }) => Pack;
    keep_workshop_subscription: (args: {listingId: string}) => null;
    lacks_free_episode: (args: {gameId: string}) => boolean;
    launch_browser_game: (args: {gameId: string; privateSession?: boolean | null}) => number;
    launch_game: (args: {gameId: string}) => number;
    launch_offline_game: (args: {gameId: string}) => number;
    launcher_update_check: () => null;
    launcher_update_preferences: (args: {automatic: boolean}) => null;
    launcher_update_restart: () => null;
    launcher_update_status: () => SelfUpdateStatus;
    library_layout_backup: (args: {action: BackupAction; layout?: Layout | null; expected?: string | null}) => unknown;
    library_shortcut_status: (args: {gameId: string}) => Partial<Record<ShortcutLocation, ShortcutStatus>>;
    library_storage: () => ManageOverview;
    library_sync_control: (args: {action: SyncAction; expected?: Stamp | null}) => SyncStatus;
    local_covers: () => Record<string, Partial<Record<ArtworkKind, string>>>;
    marketplace_edit_local: (args: {lease: string; operation: DraftEdit; snapshot?: unknown | null}) => unknown;
    marketplace_editor_context: (args: {accountKey: string; spaceId: string; listingId?: string | null}) => unknown;
    marketplace_preview_copy_saves: (args: {
        target: PreviewsTarget;
        source: string;
        selection: PreviewsSelection[];
    }) => CopyResult;
    marketplace_preview_local_status: (args: {target: PreviewsTarget}) => LocalStatus;
    marketplace_preview_play: (args: {target: PreviewsTarget}) => null;
    marketplace_preview_running: (args: {target: PreviewsTarget}) => boolean;
    marketplace_preview_save_plan: (args: {target: PreviewsTarget; source: string}) => Save[];
    marketplace_preview_save_sources: (args: {target: PreviewsTarget}) => SaveSource[];
    marketplace_preview_stop: (args: {target: PreviewsTarget; now?: boolean | null}) => null;
    marketplace_recover: (args: {operation: Recovery; requestKey?: string | null; accountKey: string}) => unknown;
    marketplace_request: (args: {
        action: string;
        data: unknown;
        requestHash?: string | null;
        listingDraft?: unknown | null;
    }) => unknown;
    measure_game_storage: (args: {gameId: string}) => Footprint[];
    media_cache_request: (args: {action: CacheAction; hash?: string | null}) => CacheAnswer;
    message_request: (args: {action: string; data: unknown}) => unknown;
    mod_profile_cancel_import: (args: {token: string}) => null;
    mod_profile_choose_data: (args: {profileId: string}) => OpenmwSnapshot | null;
    mod_profile_finish_import: (args: {
        profileId: string;
        modId?: string | null;
        token: string;
        components: string[];
    }) => OpenmwSnapshot;
    mod_profile_import_archive: (args: {profileId: string; modId?: string | null}) => OpenmwSnapshot | null;
    mod_profile_launch: (args: {profileId: string}) => number;
    mod_profile_prepare_import: (args: {profileId: string; modId?: string | null}) => Plan | null;
    mod_profile_verify_files: (args: {profileId: string}) => OpenmwSnapshot;
    mod_profiles_save: (args: {profiles: Profile[]; revision: number}) => OpenmwSnapshot;
    mod_profiles_snapshot: () => OpenmwSnapshot;
    move_library_game: (args: {gameId: string; location: string}) => null;
    native_auth_begin: (args: {remember: boolean}) => AccountStatus;
    native_auth_cancel: () => AccountStatus;
    native_auth_go_online: () => AccountStatus;
    native_auth_link: () => string;
    native_auth_sign_out: () => AccountStatus;
    native_auth_status: () => AccountStatus;
    native_offline_library: () => OfflineGame[];
    notification_action: (args: {action: NotificationsAction; id: string; enabled?: boolean | null}) => null;
    open_catalogue_creator_profile: (args: {profileId: string}) => null;
    open_catalogue_creator_source: (args: {source: string}) => null;
    open_catalogue_project: (args: {gameId: string}) => null;
    open_collection_portal: (args?: {manageConnections?: boolean | null}) => null;
    open_community_mod: (args: {id: string}) => null;
    open_creator_event_calendar: (args: {eventId: string}) => null;
    open_creators_portal: () => null;
    open_curators_portal: () => null;
    open_folder: (args?: {gameId?: string | null}) => null;
    open_forum_portal: () => null;
    open_friends_chat: (args?: {target?: ChatTarget | null}) => null;
    open_friends_portal: () => null;
    open_guides_portal: () => null;
    open_media_source: (args: {url: string}) => null;
    open_messages_portal: () => null;
    open_mod_source: (args: {modId: string; evidence: boolean}) => null;
    open_people_portal: () => null;
    open_people_profile: (args: {handle: string}) => null;
    open_privacy: () => null;
    open_project: (args: {
        gameId: string;
        browserEdition?: boolean | null;
        browserGameData?: boolean | null;
        browserGuide?: boolean | null;
        setupGuide?: boolean | null;
    }) => null;
    open_support_portal: () => null;
    openmsx_status: () => MusicState;
    openttd_testing_release: () => TestingRelease;
    overlay_arm_window: () => OverlayStatus;
    overlay_capture_delete: (args: {id: string; gameId?: string | null; videos?: boolean | null}) => null;
    overlay_capture_list: (args?: {gameId?: string | null; videos?: boolean | null}) => Listing;
    overlay_capture_open: (args: {id: string; gameId?: string | null; videos?: boolean | null}) => null;
    overlay_capture_preview: (args: {
        id: string;
        gameId?: string | null;
        enlarged?: boolean | null;
        thumbnail?: boolean | null;
    }) => string;
    overlay_close: () => null;
    overlay_configure: (args: {config: Config}) => OverlayStatus;
    overlay_context: () => Context;
    overlay_install_streamline: () => SessionState;
    overlay_notes_request: (args: {action: string; data: unknown}) => unknown;
    overlay_overview: () => Shown;
    overlay_pin_arrange: (args: {arranging: boolean}) => null;
    overlay_pin_set: (args?: {panel?: OverlayPanel | null}) => null;
    overlay_pin_snapshot: () => PanelSnapshot | null;
    overlay_preview: () => null;
    overlay_record_folder: () => null;
    overlay_record_start: (args?: {options?: Options | null}) => null;
    overlay_record_status: (args?: {shortcutTiming?: boolean | null}) => RecordStatus;
    overlay_record_stop: () => null;
    overlay_recorder_install: () => null;
    overlay_replay_save: () => null;
    overlay_replay_start: (args: {options: Options}) => null;
    overlay_screenshot: () => null;
    overlay_status: () => OverlayStatus;
    overlay_upscaler_status: () => SessionState;
    overlay_upscaler_toggle: (args: {
        enabled: boolean;
        qualityPreset?: QualityPreset | null;
        sharpness?: number | null;
    }) => SessionState;
    overlay_upscaler_tune: (args?: {
        sharpness?: number | null;
        neuralPreset?: NeuralPreset | null;
        neuralIntensity?: number | null;
        neuralLocalTone?: number | null;
        neuralStructure?: number | null;
        neuralSkinHudProtect?: number | null;
        splitCompare?: boolean | null;
    }) => SessionState;
    play_pending_library_shortcut: () => Outcome | null;
    playtest_request: (args: {action: string; data: unknown}) => unknown;
    'plugin:app|bundle_type': () => string | null;
    'plugin:app|identifier': () => string;
    'plugin:app|name': () => string;
    'plugin:app|register_listener': (args: {event: string}) => number;
    'plugin:app|remove_listener': (args: {eventId: number}) => null;
    'plugin:app|shell_version': () => string;
    'plugin:app|supports_multiple_windows': () => boolean;
    'plugin:app|version': () => string;
    'plugin:event|emit': (args: {event: string; payload?: unknown | null}) => null;
    'plugin:event|emit_to': (args: {target: Target; event: string; payload?: unknown | null}) => null;
    'plugin:event|listen': (args: {event: string}) => number;
    'plugin:event|unlisten': (args: {eventId: number}) => null;
    'plugin:opener|open_url': (args: {url: string}) => null;
    'plugin:path|basename': (args: {path: string; ext?: string | null}) => string;
    'plugin:path|dirname': (args: {path: string}) => string;
    'plugin:path|extname': (args: {path: string}) => string;
    'plugin:path|is_absolute': (args: {path: string}) => boolean;
    'plugin:path|join': (args: {paths: string[]}) => string;
    'plugin:path|normalize': (args: {path: string}) => string;
    'plugin:path|resolve': (args: {paths: string[]}) => string;
    'plugin:path|resolve_directory': (args: {directory: Folder; path?: string | null}) => string;
    'plugin:webview|get_all_webviews': () => View[];
    'plugin:webview|internal_toggle_devtools': (args?: {label?: string | null}) => null;
    'plugin:webview|webview_position': (args?: {label?: string | null}) => Position;
    'plugin:webview|webview_size': (args?: {label?: string | null}) => Size;
    'plugin:window|activity_name': () => string | null;
    'plugin:window|available_monitors': () => Screen[];
    'plugin:window|close': (args?: {label?: string | null}) => null;
    'plugin:window|current_monitor': (args?: {label?: string | null}) => Screen | null;
    'plugin:window|cursor_position': () => Position;
    'plugin:window|get_all_windows': () => string[];
    'plugin:window|inner_position': (args?: {label?: string | null}) => Position;
    'plugin:window|inner_size': (args?: {label?: string | null}) => Size;
    'plugin:window|internal_toggle_maximize': (args?: {label?: string | null}) => null;
    'plugin:window|is_always_on_top': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_closable': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_decorated': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_enabled': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_focused': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_fullscreen': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_maximizable': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_maximized': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_minimizable': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_minimized': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_resizable': (args?: {label?: string | null}) => boolean;
    'plugin:window|is_visible': (args?: {label?: string | null}) => boolean;
    'plugin:window|minimize': (args?: {label?: string | null}) => null;
    'plugin:window|monitor_from_point': (args: {x: number; y: number}) => Screen | null;
    'plugin:window|outer_position': (args?: {label?: string | null}) => Position;
    'plugin:window|outer_size': (args?: {label?: string | null}) => Size;
    'plugin:window|primary_monitor': () => Screen | null;
    'plugin:window|scale_factor': (args?: {label?: string | null}) => number;
    'plugin:window|scene_identifier': () => string | null;
    'plugin:window|start_dragging': (args?: {label?: string | null}) => null;
    'plugin:window|theme': () => string;
    'plugin:window|title': (args?: {label?: string | null}) => string;
    'plugin:window|toggle_maximize': (args?: {label?: string | null}) => null;
    prepare_original_data: (args: {gameId: string}) => number | null;
    prepare_profile_capture: (args: {id: string; accountKey: string}) => string;
    preview_game_capture_clip: (args: {gameId: string; id: string; clip: ClipRange}) => ArrayBuffer;
    prioritize_download: (args: {id: string}) => null;
    project_media_request: (args: {action: string; data: unknown}) => unknown;
    project_media_upload_action: (args: {data: UploadsAction}) => unknown;
    project_media_upload_state: () => UploadsStatus;
    project_media_upload_sync: () => UploadsStatus;
    public_media_request: (args: {projectId: string; after?: string | null}) => LoadedPage;
    queue_adopt_game: (args: {gameId: string; assetId: number}) => string | null;
    queue_install: (args: {gameId: string; assetId: number}) => string;
    queue_updates: () => QueuedUpdates;
    quit_launcher: () => null;
    rank_wishlist: (args: {gameId: string; rank: number}) => null;
    release_calendar_request: (args: {action: string; data: unknown}) => unknown;
    release_marketplace_zip: (args: {selectionId: string; keepSelection: boolean}) => null;
    remote_install_configure: (args: {enabled: boolean; label: string}) => RemoteInstallView;
    remote_install_status: () => RemoteInstallView;
    remove_game: (args: {gameId: string}) => null;
    reorder_collections: (args: {expected: string[]; order: string[]}) => null;
    repair_game: (args: {gameId: string}) => string;
    reset_local_artwork: (args: {gameId: string; role: ArtworkKind}) => null;
    restore_game_files: () => string | null;
    restore_wishlist: (args: {gameId: string; rank: number; addedAt: number}) => null;
    rollback_game: (args: {gameId: string}) => null;
    save_archive_request: (args: {action: string; data: unknown}) => unknown;
    save_collection: (args: {
        id?: string | null;
        name: string;
        color: string;
        rules?: CollectionRules | null;
        gameIds?: string[] | null;
    }) => Collection;
    save_discovery_preferences: (args: {
        expectedOwner?: string | null;
        includeDevelopment: boolean;
        useLibraryInterests?: boolean | null;
        managedOnly: boolean;
        platform: string;
        excludedGenres: string[];
        excludedTags?: string[] | null;
        tagExcludedProjects?: string[] | null;
        systems?: string[] | null;
        genres?: string[] | null;
    }) => null;
    save_launch_options: (args: {gameId: string; arguments: string; version: string}) => null;
    save_profile_media_copy: (args: {item: ProfileMedia}) => string;
    save_settings: (args: {value: Settings}) => null;
    select_setup_target: (args: {gameId: string; wizard: boolean}) => null;
    set_default_library_storage: (args: {id: string}) => null;
    set_game_capture_marker: (args: {gameId: string; id: string; second: number; marked: boolean}) => number[];
    set_game_language: (args: {gameId: string; expected: string; language: string}) => Languages;
    set_game_preferences: (args: {gameId: string; value: GamePreferences}) => null;
    set_game_update_policy: (args: {gameId: string; value: UpdatePolicy}) => null;
    set_local_game_title: (args: {gameId: string; title: string}) => null;
    set_openmsx: (args: {install: boolean}) => MusicState;
    set_workshop_version_hold: (args: {listingId: string; installedPublicationId: string; held: boolean}) => null;
    snapshot: (args?: {includeReleases?: boolean | null; revisions?: Revisions | null}) => Snapshot;
    social_open_library: (args?: {target?: LibraryTarget | null}) => null;
    social_window_context: () => ChatWindowContext;
    source_mod_action: (args: {modId: string; action: ModsAction}) => null;
    source_mod_snapshot: () => Registry;
    stop_game: (args: {gameId: string; now?: boolean | null}) => null;
    support_request: (args: {action: string; data: unknown}) => unknown;
    take_social_library_target: () => LibraryTarget | null;
    tray_menu_action: (args: {ticket: string; id: string}) => null;
    tray_menu_dismiss: () => null;
    tray_menu_model: () => MenuModel;
    tray_menu_present: (args: {ticket: string; height: number}) => null;
    uninstall_game: (args: {gameId: string}) => string;
    unsubscribe_workshop_pack: (args: {listingId: string}) => PackRemoval;
    upload_marketplace_zip: (args: {target: ListingTarget; buildId: string; selectionId: string}) => null;
    upload_profile_capture: (args: {captureId: string; accountKey: string; details: VideoDetails}) => unknown;
    verify_game: (args: {gameId: string}) => IntegrityResult;
    verify_library_collection_handoff: (args: {target: CollectionHandoff}) => boolean;
    web_gaming_clear_data: (args: {clearHistory: boolean; clearSessionStorage: boolean}) => WebGamingView;
    web_gaming_install_streamline: () => UpscalerStatus;
    web_gaming_open_url: (args: {url: string; title?: string | null; privateSession?: boolean | null}) => number;
    web_gaming_pin_game: (args: {
        id?: string | null;
        title: string;
        url: string;
        category?: string | null;
        allowCrossOrigin?: boolean | null;
    }) => PinnedGame;
    web_gaming_probe_hardware: () => UpscalerStatus;
    web_gaming_remove_game: (args: {gameId: string; clearSiteData?: boolean | null}) => null;
    web_gaming_save_profile: (args: {profile: GpuProfile}) => WebGamingView;
    web_gaming_upscaler_sharpness: (args: {sharpness: number}) => UpscalerStatus;
    web_gaming_upscaler_start: (args?: {gameId?: string | null}) => UpscalerStatus;
    web_gaming_upscaler_stop: () => UpscalerStatus;
    web_gaming_upscaler_tune: (args?: {
        sharpness?: number | null;
        neuralPreset?: NeuralPreset | null;
        neuralIntensity?: number | null;
        neuralLocalTone?: number | null;
        neuralStructure?: number | null;
        neuralSkinHudProtect?: number | null;
        splitCompare?: boolean | null;
    }) => WebGamingView;
    workshop_load_order: (args?: {request?: OrderUpdate | null}) => LoadOrder;
    workshop_review_playtime: (args: {publicationId: string}) => number;
    workshop_subscriptions: () => SubscriptionView[];
};
