import {AccountSettings} from './settings-account';
import {AppearanceSettings} from './settings-appearance';
import {DownloadSettings} from './settings-downloads';
import {LauncherSettings} from './settings-launcher';
import {LibrarySettings} from './settings-library';
import {NotificationSettings} from './settings-notifications';
import {OverlaySettings} from './settings-overlay';
import {ToolSettings} from './settings-tools';
import {WebGameSettings} from './settings-web-games';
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
