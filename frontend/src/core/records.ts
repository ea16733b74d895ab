// What the core answers. What its tables tell has mostly the same name here; by hand stands what only the community's
// service, the events or the pages themselves know. Times are milliseconds since 1970, sizes are bytes.
import type {
    Collection, FileInfo, GameOver, GamePreferences, NoGame, Notice, Options, OverlayOverview as WholeOverview,
    OverlayPanel as PlainPanel, PreviewsTarget, ProgressSnapshot, Snapshot as SnapshotNews,
} from './tables';

export type * from './tables';
export type {
    Access as ToolAccess, AccountStatus as Account, ArtworkKind as ArtworkRole, Asset as MediaFile,
    CacheSummary as MediaCache, ChatWindowContext as ChatContext, Choice as ModChoice,
    CollectionHandoff as SharedCollection, Context as OverlayContext, CopyStatus as MediaCopy,
    DownloadsStatus as JobStatus, EntryView as Entry, FileInfo as UploadFile, Footprint as MeasuredVersion,
    GameArtwork as Artwork, GameProgressStatus as GameProgress, InstallResult as PreviewResult,
    IntegrityResult as Integrity, Item as MediaItem, Languages as GameLanguages, LibraryView as StorageLocation,
    Listing as CaptureList, ListingItem as Capture, LoadedPage as MediaPage, LocalStatus as PreviewStatus,
    MenuModel as TrayMenu, OpenmwSnapshot as ModProfiles, PackageView as ModPackage, PinnedGame as WebGame,
    Plan as ImportPlan, PreferencesDocument as Preferences,
    PreviewsTarget as PreviewTarget, Profile as ModProfile, ProfileChange as LaunchProfileChange,
    ProfileView as LaunchProfile, ProfilesView as LaunchProfiles, ProgressSnapshot as AutomaticProgress,
    ReleaseCheckSummary as CheckSummary, ReleaseInfo as Release, RemoteInstallView as RemoteInstalls, Row as TrayRow,
    Save as PreviewSave, ScanReport as PictureReport, SelectionView as UploadSelection,
    SelfUpdateStatus as LauncherUpdate, SessionState as UpscalerState, Shortcut as OverlayShortcut,
    Snapshot as SnapshotNews, Stamp as SyncStamp, Subscription as ModSubscription,
    SubscriptionView as PackSubscription, Tuning as PackTuning, UploadView as Upload, UploadsStatus as UploadStatus,
    Visit as WebVisit, WebGamingView as WebGaming, WorkStatus as GameWork,
} from './tables';

export type Backlog = GamePreferences['backlog'];
export type CollectionColour = Collection['color'];
export type NoticeCategory = Notice['category'];
/// How a recording or replay buffer is wanted.
export type FilmOptions = Required<Options>;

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

type Present<Whole> = {[Part in keyof Whole]: NonNullable<Whole[Part]>};
type LargePart = 'notifications' | 'entries' | 'preferences' | 'downloads';

/// All that a page knows of the library. An answer of the core leaves out the large parts that are still the same.
export type Snapshot = Omit<SnapshotNews, LargePart | 'automaticProgress'> & Present<Pick<SnapshotNews, LargePart>>
    & {automaticProgress: Present<ProgressSnapshot>};

/// How far work on mods or captures is, in bytes, and by which name it is stopped.
export interface StorageProgress {
    gameId: string;
    done: number;
    total: number;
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
    kind: FileInfo['kind'];
    name: string;
    state: string;
}

/// A build of a game to come that the player may try.
export interface Preview {
    title: string;
    instructions: string;
    target: PreviewsTarget;
}

export interface PreviewProgress {
    publicationId: string;
    phase: 'verifying' | 'downloading' | 'extracting' | 'preparing-repair' | 'checking-access' | 'restoring';
    done: number;
    /// 0 while nothing is counted.
    total: number;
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

/// The note that the player pins above a game. Only the pages know what is in it; the core keeps it.
export type Panel = Omit<PlainPanel, 'timer'> & {
    /// Counts up without minutes, else down from them.
    timer: {start: number; minutes: number} | null;
};

/// Of an attached window only the title; of a preview and a game that has ended nothing but that.
export type OverlayOverview = Partial<WholeOverview & NoGame & GameOver>;
