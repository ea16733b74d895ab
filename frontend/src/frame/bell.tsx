import {useSignal} from '@preact/signals';
import {useRef} from 'preact/hooks';
import {invoke} from '../core/api';
import {hideWhenLeft} from '../core/keyboard';
import type {Notice} from '../core/records';
import {notices, noticesWarning, refresh} from '../core/state';
import {clock, dayName} from '../core/words';
import {Cover} from '../cover/cover';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {placeBeside} from '../parts/place';
import {tell} from '../parts/toast';
import {placeOf} from './news';
import './bell.css';

async function read(id: string) {
    try {
        await invoke('notification_action', {action: 'read', id});
        await refresh();
    } catch (refusal) {
        tell((refusal as Error).message);
    }
}

function Row({notice}: {notice: Notice}) {
    const {id, gameId, title, message, createdAt, readAt} = notice, game = gameOf(gameId);
    const turn = readAt ? 'Mark as unread' : 'Mark as read';
    return (
        <li class={readAt ? '' : 'unread'}>
            <a href={`#${placeOf(notice)}`} onClick={() => void (readAt || read(id))}>
                <Cover id={gameId} title={game.title} category={game.category} />
                <span>
                    <strong>{title}</strong>
                    <small>{message}</small>
                </span>
                <time>{clock(createdAt)}</time>
            </a>
            <span>
                <Button kind="quiet" icon="close" aria-label={`Dismiss: ${title}`} title="Dismiss"
                    act={() => invoke('notification_action', {action: 'dismiss', id})} />
                <Button kind="quiet" icon={readAt ? 'bell' : 'check'} aria-label={`${turn}: ${title}`} title={turn}
                    act={() => invoke('notification_action', {action: readAt ? 'unread' : 'read', id})} />
            </span>
        </li>
    );
}

function Days() {
    const days = new Map<string, Notice[]>();
    for (const notice of notices.value) {
        const day = dayName(notice.createdAt);
        days.set(day, [...(days.get(day) ?? []), notice]);
    }
    return [...days].map(([day, ofDay]) => (
        <section key={day}>
            <h3>{day}</h3>
            <ul>{ofDay.map(notice => <Row key={notice.id} notice={notice} />)}</ul>
        </section>
    ));
}

/// What happened, by day. A notice leads to its game.
export function Bell() {
    const isOpen = useSignal(false), panel = useRef<HTMLDivElement>(null);
    const unread = notices.value.filter(notice => !notice.readAt).length;
    const label = unread ? `Notifications: ${unread} unread` : 'Notifications';
    return (
        <>
            <Button kind="quiet" icon="bell" class={unread ? 'has-news' : ''} popovertarget="notices"
                aria-label={label} title="Notifications">
                {unread > 0 && unread}
            </Button>
            <div ref={panel} id="notices" popover="auto" class="notices" aria-label="Notifications"
                onFocusOut={hideWhenLeft}
                onBeforeToggle={event => event.newState === 'open' && (isOpen.value = true)}
                onToggle={event => {
                    isOpen.value = event.newState === 'open';       // only now: the focus in it goes back to the bell
                    if (isOpen.value) placeBeside(panel.current!, panel.current!.previousElementSibling!);
                }}
                onClick={event => (event.target as Element).closest('a') && panel.current!.hidePopover()}>
                <header>
                    <h2>Notifications</h2>
                    {unread > 0 && (
                        <Button kind="quiet" icon="check"
                            act={() => invoke('notification_action', {action: 'read-all', id: ''})}>
                            Mark all as read
                        </Button>
                    )}
                </header>
                {noticesWarning.value ? <p>{noticesWarning}</p> : notices.value.length === 0 && (
                    <p>
                        Nothing yet. Achievements, downloads that end and new releases of your games will stand here.
                    </p>
                )}
                {isOpen.value && notices.value.length > 0 && <div><Days /></div>}
            </div>
        </>
    );
}
