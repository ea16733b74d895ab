import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {countUnread} from '../chat/answers';
import {invoke} from '../core/api';
import {alerts} from '../core/state';
import {watch} from '../core/watch';
import {count} from '../core/words';
import {Button} from '../parts/button';
import {tell} from '../parts/toast';

const open = () => invoke('open_friends_chat', {});

/// Opens Friends & Chat, and tells how many messages wait there.
export function FriendsButton() {
    const unread = useSignal(0);
    useEffect(() => watch(15, async () => {
        const before = unread.value;
        unread.value = await countUnread().catch(() => 0);    // offline there is no news, and the chat window tells why
        if (unread.value > before && alerts.value.messages) tell('Somebody wrote to you.', {word: 'Show', act: open});
    }), []);
    const label = unread.value ? `Friends & Chat: ${count(unread.value, 'unread message')}` : 'Friends & Chat';
    return (
        <Button kind="quiet" icon="chat" aria-label={label} title="Friends & Chat"
            class={unread.value ? 'has-news' : ''} act={open}>
            {unread.value > 0 && unread.value}
        </Button>
    );
}
