import {invoke} from '../../core/api';
import type {NoticeCategory} from '../../core/records';
import {alerts, refresh} from '../../core/state';
import {Setting, Switch} from '../../parts/controls';

type Category = NoticeCategory | 'messages';

const categories: [Category, string, string][] = [
    ['downloads', 'Downloads', 'When one has ended, or needs you.'],
    ['updates', 'New releases', 'Of games that you have, want or follow.'],
    ['achievements', 'Achievements', 'When a save shows that you have reached one.'],
    ['messages', 'Messages', 'When somebody writes to you. They wait in Friends & Chat.'],
];

async function choose(category: Category, enabled: boolean) {
    await invoke('notification_action', {action: 'category', id: category, enabled});
    await refresh();
}

export function NotificationSettings() {
    return (
        <section class="settings">
            <h2>Notifications</h2>
            <p class="soft">
                What you are told at once, while you look at something else. The bell keeps what happened to your games.
            </p>
            {categories.map(([category, label, hint]) => (
                <Setting key={category} label={label} hint={hint}>
                    <Switch isOn={alerts.value[category]} change={enabled => choose(category, enabled)} />
                </Setting>
            ))}
        </section>
    );
}
