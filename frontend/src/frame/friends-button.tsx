import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {invoke} from '../core/api';
import {watch} from '../core/watch';
import {count} from '../core/words';
import {Button} from '../parts/button';

/// Opens Friends & Chat, and tells how many messages wait there.
export function FriendsButton() {
    const unread = useSignal(0);
    useEffect(() => watch(15, async () => {
        // Offline there is no news, and the chat window tells why.
        const news = await invoke('message_request', {action: 'notifications', data: {}}).catch(() => null);
        unread.value = (news as {unread: number} | null)?.unread ?? 0;
    }), []);
    const label = unread.value ? `Friends & Chat: ${count(unread.value, 'unread message')}` : 'Friends & Chat';
    return (
        <Button kind="quiet" icon="chat" aria-label={label} title="Friends & Chat"
            class={unread.value ? 'has-news' : ''} act={() => invoke('open_friends_chat', {})}>
            {unread.value > 0 && unread.value}
        </Button>
    );
}
