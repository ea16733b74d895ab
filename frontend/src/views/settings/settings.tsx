import {AccountSettings} from './account';
import {AppearanceSettings} from './appearance';
import {DownloadSettings} from './downloads';
import {LauncherSettings} from './launcher';
import {LibrarySettings} from './library';
import {NotificationSettings} from './notifications';
import {OverlaySettings} from './overlay';
import {ToolSettings} from './tools';
import {WebGameSettings} from './web-games';
import './settings.css';

/// Each section is a file of its own. The order: account, appearance, library and sync, downloads and installs, overlay
/// and capture, web games, notifications, local tools, this launcher.
export function SettingsPage() {
    return (
        <div class="page sheet">
            <header class="page-head"><h1>Settings</h1></header>
            <AccountSettings />
            <AppearanceSettings />
            <LibrarySettings />
            <DownloadSettings />
            <OverlaySettings />
            <WebGameSettings />
            <NotificationSettings />
            <ToolSettings />
            <LauncherSettings />
        </div>
    );
}
