// The commands that the pages call, and the events that they hear. The core's tables tell most of it; here stands what
// they leave open, because the pages settle it with the community's service or among themselves.
import type {
    EditorContext, ListingDraft, MarketplaceRequest, MediaCopy, Panel, PreviewProgress, ProfileChange,
    StorageProgress,
} from './records';
import type {Commands as Told, Layout} from './tables';

type Answers = {
    export_game_capture: false | {destination: string};
    library_layout_backup: {layout: Layout; expected: string} | true | null;
    marketplace_edit_local: {savedAt: number | null};
    marketplace_editor_context: EditorContext;
    marketplace_recover: {items: MarketplaceRequest[]; outcome: 'listed' | 'confirmed' | 'unknown' | 'removed'};
    overlay_pin_snapshot: {panel: Panel; arranging: boolean} | null;
};

type Arguments = {
    hub_request:
        | {action: 'community-game-tags'; data: {view: 'discovery-index'}}
        | {action: 'library-preferences'; data: {accountKey: string}}
        | {action: 'profile-gallery' | 'profile-videos'; data: ProfileChange | Record<string, never>}
        | {action: 'gallery-image'; data: {id: string; variant?: 'thumbnail'}}
        | {action: 'snapshot'; data: Record<string, never>}
        | {action: 'avatar'; data: {handle: string} | {image: string} | {remove: true}}
        | {action: 'showcase'; data: {revision: number | null; games: string[]}};
    marketplace_edit_local: {snapshot?: ListingDraft};
    marketplace_request: {listingDraft?: {lease: string; snapshot: ListingDraft}};
};

export type Commands = {[Name in keyof Told]: (
    ...args: Name extends keyof Arguments ? [Parameters<Told[Name]>[0] & Arguments[Name]] : Parameters<Told[Name]>
) => Name extends keyof Answers ? Answers[Name] : ReturnType<Told[Name]>};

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
