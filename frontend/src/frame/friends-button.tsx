import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {countUnread} from '../chat/answers';
import {sendRest} from '../chat/talk';
import {invoke} from '../core/api';
import {alerts} from '../core/state';
import {watch} from '../core/watch';
import {count} from '../core/words';
import {Button} from '../parts/button';
import {tell} from '../parts/toast';

const open = () => invoke('open_friends_chat', {});

/// Opens Friends & Chat, and tells how many messages wait there. What was on its way when its window was closed goes on
/// from here, also while this one is hidden.
export function FriendsButton() {
    const unread = useSignal(0);
    useEffect(() => {
        let known = Infinity;                                 // what waited before the first answer is no news
        let takeBack = () => {};
        const stop = watch(15, async () => {
            const latest = await countUnread().catch(() => null);     // the chat window tells why
            if (latest === null) return;
            if (latest < known) takeBack();
            if (latest > known && alerts.value.messages)
                takeBack = tell('Somebody wrote to you.', {word: 'Show', act: open}, 4_000);    // it is counted here
            known = unread.value = latest;
        });
        return () => {
            stop();
            takeBack();
        };
    }, []);
    useEffect(() => {
        const timer = setInterval(sendRest, 4000);
        return () => clearInterval(timer);
    }, []);
    const label = unread.value ? `Friends & Chat: ${count(unread.value, 'unread message')}` : 'Friends & Chat';
    return (
        <Button kind="quiet" icon="chat" aria-label={label} title="Friends & Chat"
            class={unread.value ? 'has-news' : ''} act={open}>
            {unread.value > 0 && unread.value}
        </Button>
    );
}
