// The commands that the pages call, with their arguments and answers, and the events that they hear.
import type {
    Account, ArtworkRole, CaptureList, ChartKind, ChartPeriod, ChatContext, CheckSummary, ClipRange, Collection,
    CollectionRules, Discovery, EditorContext, Entry, ExecutableBinding, FilmOptions, GameLanguages, GamePreferences,
    GameStorage, GameWork, GpuProfile, ImportPlan, Integrity, JobStatus, LauncherUpdate, LaunchProfileChange,
    LaunchProfiles, Layout, LibraryTarget, ListingDraft, ListingTarget, LoadOrder, LoadOrderChange,
    MarketplaceRequest, MeasuredVersion, MediaCache, MediaCopy, MediaPage, ModProfile, ModProfiles, ModSubscription,
    OfflineGame, OverlayContext, OverlayOverview, OverlayStatus, Pack, PackSubscription, PackTuning, Panel,
    PictureReport, PreviewProgress, PreviewResult, PreviewSave, PreviewStatus, PreviewTarget, ProfileChange,
    RecordStatus, Release, RemoteInstalls, Revisions, SaveSource, Settings, SharedCollection, ShortcutLocation,
    ShortcutStatus, SnapshotNews, StorageOverview, StorageProgress, SyncAction, SyncStamp, SyncStatus, ToolAccess,
    TrayMenu, UpdatePolicy, UploadSelection, UploadStatus, UpscalerState, VideoDetails, WebGame, WebGaming,
} from './records';

type OneGame = {gameId: string};
type OneProfile = {profileId: string};
type OnePack = {listingId: string};
type OnePreview = {target: PreviewTarget};
type OneVersion = OnePack & {publicationId: string};
/// The project's own page, unless one of these is asked for.
export type ProjectPage = {setupGuide?: boolean; browserEdition?: boolean};

/// The answer is the community service's own: see `received`.
type CommunityRequest = (args: {action: string; data: object}) => unknown;

export type Commands = {
    'plugin:window|minimize': () => null;
    'plugin:window|toggle_maximize': () => null;
    'plugin:window|internal_toggle_maximize': () => null;
    'plugin:window|start_dragging': () => null;
    'plugin:opener|open_url': (args: {url: string}) => null;

    close_launcher_window: () => null;
    quit_launcher: () => null;
    launcher_update_status: () => LauncherUpdate;
    launcher_update_check: () => null;
    launcher_update_preferences: (args: {automatic: boolean}) => null;
    launcher_update_restart: () => null;
    open_privacy: () => null;
    open_creators_portal: () => null;

    native_auth_status: () => Account;
    native_auth_begin: (args: {remember: boolean}) => Account;
    native_auth_go_online: () => Account;
    native_auth_link: () => string;
    native_auth_cancel: () => Account;
    native_auth_sign_out: () => Account;
    native_offline_library: () => OfflineGame[];
    launch_offline_game: (args: OneGame) => number;

    take_social_library_target: () => LibraryTarget | null;
    social_open_library: (args: {target?: LibraryTarget}) => null;
    open_friends_chat: (args: {target?: ChatContext['target']}) => null;
    close_friends_chat: () => null;
    social_window_context: () => ChatContext;
    friend_request: CommunityRequest;
    message_request: CommunityRequest;
    forum_request: CommunityRequest;
    guide_request: CommunityRequest;
    community_group_request: CommunityRequest;
    creator_request: CommunityRequest;
    curator_request: CommunityRequest;
    playtest_request: CommunityRequest;
    release_calendar_request: CommunityRequest;
    support_request: CommunityRequest;
    collectible_request: CommunityRequest;
    /// A data address, or nothing when the player cancels.
    choose_profile_avatar: () => string | null;
    choose_creator_image: () => string | null;
    overlay_notes_request: CommunityRequest;
    cloud_saves_request: CommunityRequest;
    save_archive_request: CommunityRequest;

    library_shortcut_status: (args: OneGame) => Record<ShortcutLocation, ShortcutStatus>;
    change_library_shortcut: (
        args: OneGame & {location: ShortcutLocation; action: 'create' | 'remove' | 'forget'},
    ) => null;
    play_pending_library_shortcut: () => {error: string | null} | null;

    /// Without what the page has in these revisions: such parts are null, and the preferences hold only those games that
    /// changed.
    snapshot: (args: {includeReleases: boolean; revisions: Partial<Revisions>}) => SnapshotNews;
    launch_game: (args: OneGame) => number;
    choose_game_cartridge: (args: OneGame) => number | null;
    stop_game: (args: OneGame) => null;
    prepare_original_data: (args: OneGame) => number | null;
    install_diablo_shareware: () => string;
    install_rigel_shareware: () => string;
    lacks_free_episode: (args: OneGame) => boolean;
    open_project: (args: OneGame & ProjectPage) => null;
    open_folder: (args: {gameId?: string}) => null;

    exe_rtx_inspect: (args: OneGame) => PictureReport;
    /// What is not given stays as it is.
    exe_rtx_set_auto_upscale: (
        args: OneGame & {enabled: boolean; qualityPreset?: GpuProfile['qualityPreset']; sharpness?: number},
    ) => PictureReport;
    exe_rtx_apply_dlss_upgrade: (args: OneGame) => PictureReport;
    exe_rtx_restore_original_dlls: (args: OneGame) => PictureReport;
    /// Nothing when the player cancels.
    exe_rtx_import_experimental_pack: (args: OneGame & {pickFolder: boolean}) => PictureReport | null;
    exe_rtx_apply_experimental_pack: (args: OneGame) => PictureReport;
    exe_rtx_remove_experimental_pack: (args: OneGame) => PictureReport;
    exe_rtx_save_experimental_tuning: (args: OneGame & {tuning: PackTuning}) => PictureReport;

    set_game_preferences: (args: OneGame & {value: GamePreferences}) => null;
    bulk_library_edit: (args: {ids: string[]; action: string; value: string}) => number;
    save_settings: (args: {value: Settings}) => null;
    create_collection: (args: {name: string; color: string}) => Collection;
    save_collection: (args: {id?: string; name: string; color: string; rules: CollectionRules | null}) => Collection;
    reorder_collections: (args: {expected: string[]; order: string[]}) => null;
    delete_collection: (args: {id: string}) => null;
    rank_wishlist: (args: OneGame & {rank: number}) => null;
    restore_wishlist: (args: OneGame & {rank: number; addedAt: number}) => null;

    discovery_action: (args: {
        action: 'start' | 'next' | 'back' | 'ignore' | 'follow' | 'wishlist' | 'restore' | 'clear-history';
        gameId?: string;
        expectedOwner: string;
        refreshedTags?: string[];
        tagExcludedProjects?: string[];
    }) => null;
    save_discovery_preferences: (args: Pick<Discovery,
        'includeDevelopment' | 'useLibraryInterests' | 'managedOnly' | 'platform' | 'excludedGenres' | 'systems'
        | 'genres'
    > & {expectedOwner: string; excludedTags?: string[]; tagExcludedProjects?: string[]}) => null;
    chart_request: (args: {
        action: 'history' | 'document'; kind: ChartKind; period: ChartPeriod; snapshot?: string;
    }) => unknown;
    chart_thumbnail: (args: {thumbnail: string}) => string;
    hub_request: (args:
        | {action: 'community-game-tags'; data: {view: 'discovery-index'}}
        | {action: 'library-preferences'; data: {accountKey: string}}
        | {action: 'profile-gallery' | 'profile-videos'; data: ProfileChange | Record<string, never>}
        | {action: 'gallery-image'; data: {id: string; variant?: 'thumbnail'}}
        | {action: 'snapshot'; data: Record<string, never>}
        | {action: 'avatar'; data: {handle: string} | {image: string} | {remove: true}}
        | {action: 'showcase'; data: {revision: number | null; games: string[]}}
    ) => unknown;

    project_media_request: CommunityRequest;
    project_media_upload_state: () => UploadStatus;
    project_media_upload_sync: () => UploadStatus;
    choose_project_media: () => UploadSelection | null;
    project_media_upload_action: (args: {data:
        | {action: 'begin'; selectionId: string; spaceId: string; projectId: string}
        | {action: 'resume'; id: string; selectionId?: string}
        | {action: 'pause' | 'forget' | 'release'; id: string}
    }) => object;
    /// The name of the new file in the player's folder for downloads.
    save_profile_media_copy: (args: {item:
        | {kind: 'images'; profile: string; accountKey: string}
        | {kind: 'video'; id: string; accountKey: string}
    }) => string;

    /// Changes have the hash of what they are, and a listing the text that this computer keeps of it.
    marketplace_request: (args: {
        action: string; data: object; requestHash?: string; listingDraft?: {lease: string; snapshot: ListingDraft};
    }) => unknown;
    marketplace_recover: (args: {
        operation: 'list' | 'check' | 'retry' | 'remove'; requestKey?: string; accountKey: string;
    }) => {items: MarketplaceRequest[]; outcome: 'listed' | 'confirmed' | 'unknown' | 'removed'};
    marketplace_editor_context: (args: {accountKey: string; spaceId: string; listingId?: string}) => EditorContext;
    marketplace_edit_local: (
        args: {lease: string; operation: 'save' | 'remove'; snapshot?: ListingDraft},
    ) => {savedAt: number | null};
    choose_marketplace_zip: (args: {target: ListingTarget}) => UploadSelection | null;
    upload_marketplace_zip: (args: {target: ListingTarget; buildId: string; selectionId: string}) => null;
    release_marketplace_zip: (args: {selectionId: string; keepSelection: boolean}) => null;
    install_marketplace_preview: (args: OnePreview & {verifyOnly?: boolean; repair?: boolean}) => PreviewResult;
    marketplace_preview_local_status: (args: OnePreview) => PreviewStatus;
    marketplace_preview_play: (args: OnePreview) => null;
    marketplace_preview_stop: (args: OnePreview) => null;
    marketplace_preview_save_sources: (args: OnePreview) => SaveSource[];
    marketplace_preview_save_plan: (args: OnePreview & {source: string}) => PreviewSave[];
    marketplace_preview_copy_saves: (
        args: OnePreview & {source: string; selection: Pick<PreviewSave, 'path' | 'sha256' | 'bytes'>[]},
    ) => {copied: number; kept: number};
    source_mod_action: (
        args: {modId: string; action: 'subscribe' | 'update' | 'repair' | 'rollback' | 'unsubscribe'},
    ) => null;
    source_mod_snapshot: () => {entries: Record<string, ModSubscription>};

    mod_profiles_snapshot: () => ModProfiles;
    mod_profiles_save: (args: {profiles: ModProfile[]; revision: number}) => ModProfiles;
    mod_profile_choose_data: (args: OneProfile) => ModProfiles | null;
    mod_profile_verify_files: (args: OneProfile) => ModProfiles;
    mod_profile_prepare_import: (args: OneProfile & {modId?: string}) => ImportPlan | null;
    mod_profile_finish_import: (
        args: OneProfile & {modId: string | null; token: string; components: string[]},
    ) => ModProfiles;
    mod_profile_cancel_import: (args: {token: string}) => null;
    mod_profile_launch: (args: OneProfile) => number;
    community_mod_catalogue: (args: {query: {q: string; game: string; source: string; page: number}}) => unknown;
    open_community_mod: (args: {id: string}) => null;
    open_mod_source: (args: {modId: string; evidence: boolean}) => null;

    workshop_subscriptions: () => PackSubscription[];
    install_workshop_pack: (args: OneVersion & {
        listingTitle: string; overlapToken?: string; repair?: boolean; restoreFromPublicationId?: string;
    }) => Pack;
    keep_workshop_subscription: (args: OnePack) => null;
    unsubscribe_workshop_pack: (args: OnePack) => 'removed' | 'preservedLocalCopy' | 'alreadyAbsent';
    set_workshop_version_hold: (args: OnePack & {installedPublicationId: string; held: boolean}) => null;
    cancel_workshop_pending_install: (
        args: OnePack & {installedPublicationId: string; pendingPublicationId: string},
    ) => null;
    check_workshop_requirements: (args: OneVersion & {archiveSha256: string}) => null;
    workshop_load_order: (args: {request?: {revision: string; change: LoadOrderChange}}) => LoadOrder;
    public_media_request: (args: {projectId: string; after?: string}) => MediaPage;
    media_cache_request: (args:
        | {action: 'save' | 'status' | 'cancel' | 'remove' | 'unkeep'; hash: string}
        | {action: 'clear' | 'summary'}
    ) => MediaCopy | MediaCache | {released: true};

    overlay_status: () => OverlayStatus;
    overlay_configure: (args: {config: OverlayStatus['config']}) => OverlayStatus;
    overlay_preview: () => null;
    overlay_arm_window: () => OverlayStatus;
    overlay_context: () => OverlayContext;
    overlay_overview: () => OverlayOverview;
    overlay_close: () => null;
    overlay_pin_set: (args: {panel: Panel | null}) => null;
    overlay_pin_arrange: (args: {arranging: boolean}) => null;
    overlay_pin_snapshot: () => {panel: Panel; arranging: boolean} | null;
    overlay_upscaler_status: () => UpscalerState;
    overlay_upscaler_toggle: (args: {enabled: boolean}) => UpscalerState;
    /// What is not given stays as it is; a preset brings its own values.
    overlay_upscaler_tune: (args: Partial<Pick<GpuProfile, 'sharpness' | 'neuralPreset' | 'neuralIntensity'
        | 'neuralLocalTone' | 'neuralStructure' | 'neuralSkinHudProtect' | 'splitCompare'>>) => UpscalerState;

    /// False when the player cancels, else where it is now.
    export_game_capture: (
        args: {id: string; gameId: string; videos: boolean; includeDestination: true; clip?: ClipRange}
    ) => false | {destination: string};
    preview_game_capture_clip: (args: {gameId: string; id: string; clip: ClipRange}) => ArrayBuffer;
    /// Answers all of them.
    set_game_capture_marker: (args: {gameId: string; id: string; second: number; marked: boolean}) => number[];
    overlay_capture_list: (args: {gameId?: string; videos?: boolean}) => CaptureList;
    overlay_capture_open: (args: {id: string; gameId?: string; videos?: boolean}) => null;
    overlay_capture_delete: (args: {id: string; gameId?: string; videos?: boolean}) => null;
    overlay_capture_preview: (
        args: {id: string; gameId?: string; enlarged?: boolean; thumbnail?: boolean},
    ) => string;
    overlay_record_folder: () => null;
    overlay_record_status: () => RecordStatus;
    overlay_recorder_install: () => null;
    overlay_record_start: (args: {options: FilmOptions}) => null;
    overlay_record_stop: () => null;
    overlay_replay_start: (args: {options: FilmOptions}) => null;
    overlay_replay_save: () => null;
    overlay_screenshot: () => null;
    prepare_profile_capture: (args: {id: string; accountKey: string}) => string;
    upload_profile_capture: (args: {captureId: string; accountKey: string; details: VideoDetails}) => unknown;

    web_gaming_open_url: (args: {url: string; title?: string; privateSession?: boolean}) => number;
    launch_browser_game: (args: OneGame & {privateSession?: boolean}) => number;
    web_gaming_pin_game: (args: Omit<WebGame, 'id'> & {id?: string}) => WebGame;
    web_gaming_remove_game: (args: OneGame & {clearSiteData?: boolean}) => null;
    web_gaming_clear_data: (args: {clearHistory: boolean; clearSessionStorage: boolean}) => WebGaming;
    web_gaming_save_profile: (args: {profile: GpuProfile}) => WebGaming;

    choose_cover: (args: OneGame & {role: ArtworkRole}) => null;
    reset_local_artwork: (args: OneGame & {role: ArtworkRole}) => null;
    set_local_game_title: (args: OneGame & {title: string}) => null;

    choose_progress_source: (args: OneGame & {reset: boolean}) => null;
    check_game_progress: () => null;

    notification_action: (args: {
        action: 'read' | 'unread' | 'dismiss' | 'read-all' | 'category'; id: string; enabled?: boolean;
    }) => null;

    check_release: (args: OneGame) => Release;
    check_all_updates: () => CheckSummary;
    check_followed_releases: () => CheckSummary;
    set_game_update_policy: (args: OneGame & {value: UpdatePolicy}) => null;

    queue_install: (args: OneGame & {assetId: number}) => string;
    queue_adopt_game: (args: OneGame & {assetId: number}) => string | null;
    queue_updates: () => {queued: number; skipped: number; held: number};
    control_download: (args: {id: string; action: 'pause' | 'resume' | 'cancel'}) => null;
    control_downloads: (args: {
        action: 'pause_all' | 'resume_all' | 'recover_selected';
        selection?: {id: string; status: JobStatus; downloaded: number; createdAt: number}[];
    }) => number;
    prioritize_download: (args: {id: string}) => null;
    clear_downloads: () => null;
    remote_install_status: () => RemoteInstalls;
    remote_install_configure: (args: {enabled: boolean; label: string}) => RemoteInstalls;

    import_executable: (args: {gameId?: string; title?: string}) => Entry | null;
    remove_game: (args: OneGame) => null;
    uninstall_game: (args: OneGame) => string;
    verify_game: (args: OneGame) => Integrity;
    files_to_replace: (args: OneGame) => string[];
    repair_game: (args: OneGame) => string;
    rollback_game: (args: OneGame) => null;
    save_launch_options: (args: OneGame & {arguments: string; version: string}) => null;
    choose_working_directory: (args: OneGame & {reset: boolean}) => null;
    game_launch_profiles: (args: OneGame) => LaunchProfiles;
    change_game_launch_profile: (
        args: OneGame & {expected: ExecutableBinding; change: LaunchProfileChange},
    ) => LaunchProfiles;
    choose_launch_profile_folder: () => string | null;
    game_language: (args: OneGame) => GameLanguages;
    set_game_language: (args: OneGame & {expected: string; language: string}) => GameLanguages;
    openmsx_status: () => 'available' | 'installed' | 'modified';
    set_openmsx: (args: {install: boolean}) => 'available' | 'installed';
    openttd_testing_release: () => {version: string; downloadBytes: number; source: string};
    change_openttd_channel: (
        args: {action: 'install-testing' | 'use-testing' | 'use-stable' | 'remove-testing'},
    ) => string;
    export_backup: () => boolean;
    import_backup: () => string;
    library_layout_backup: (
        args: {action: 'export' | 'preview'} | {action: 'restore'; layout: Layout; expected: string},
    ) => {layout: Layout; expected: string} | true | null;
    library_sync_control: (args: {action: SyncAction; expected?: SyncStamp | null}) => SyncStatus;
    verify_library_collection_handoff: (args: {target: SharedCollection}) => boolean;

    library_storage: () => StorageOverview;
    set_default_library_storage: (args: {id: string}) => null;
    choose_library_storage: () => null;
    game_library_storage: (args: OneGame) => GameStorage;
    measure_game_storage: (args: OneGame) => MeasuredVersion[];
    move_library_game: (args: OneGame & {location: string}) => null;
    back_up_game_files: (args: OneGame) => string | null;
    back_up_portable_game: (args: OneGame) => string | null;
    restore_game_files: () => string | null;
    end_operation: (args: {name: string}) => null;
    game_work: () => GameWork[];

    desktop_api_connect: (args: {gameId?: string}) => ToolAccess;
    /// All of them without an id.
    desktop_api_disconnect: (args: {id?: string}) => null;

    tray_menu_model: () => TrayMenu;
    tray_menu_present: (args: {ticket: string; height: number}) => null;
    tray_menu_action: (args: {ticket: string; id: string}) => null;
    tray_menu_dismiss: () => null;
};

export type Events = {
    'tolvu-native-account': null;
    'tolvu-community-connection': unknown;
    'tolvu-social-route': null;
    'tolvu-library-navigation': null;
    'tolvu-library-shortcut': null;
    'tolvu-pin-mode': boolean;
    'tolvu-request-quit': null;
    'close-requested': null;
    'tolvu-tray-error': string;
    'tolvu-tray-refresh': null;
    'tolvu-game-work': null;
    'tolvu-mod-progress': StorageProgress;
    'tolvu-export-progress': StorageProgress;
    'marketplace-preview-progress': PreviewProgress;
    'marketplace-build-upload-progress': {buildId: string; selectionId: string; bytesSent: number};
    'project-media-state': MediaCopy;
    'project-media-progress': MediaCopy;
};
