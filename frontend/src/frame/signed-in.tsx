// The main window of a player who is known: their library, the pages around it, and what follows both while it is open.
import type {ComponentType} from 'preact';
import {useEffect, useErrorBoundary, useLayoutEffect, useRef} from 'preact/hooks';
import {areas} from '../community/areas';
import {followCards} from '../community/cards';
import {ItemPage} from '../community/item';
import {Community, Help} from '../community/pages';
import {followUnread} from '../community/unread';
import {isByKeyboard, isTyping, nextFrame} from '../core/keyboard';
import {leaveAt, page, path, place, returnTo} from '../core/route';
import {account, isLoaded, libraryRefusal, refresh, warning} from '../core/state';
import {followUpdates} from '../core/updates';
import {loadAchievements} from '../library/achievements';
import {followWork} from '../library/game-work';
import {followBuilds} from '../marketplace/builds';
import {followPreviews} from '../marketplace/previews';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {unsay} from '../parts/refusal';
import {Unshown} from '../parts/unshown';
import {isFreeToRestart} from '../session/quit';
import {Catalogue} from '../views/catalogue';
import {CollectionPage, Collections} from '../views/collections';
import {Discover} from '../views/discover';
import {Downloads} from '../views/downloads';
import {GamePage} from '../views/game/game';
import {PointedGame} from '../views/game/menu';
import {Library} from '../views/library';
import {ListingPage} from '../marketplace/listing';
import {Marketplace} from '../marketplace/marketplace';
import {PreviewPage} from '../marketplace/preview';
import {Offline} from '../views/offline';
import {noteSignIn} from '../session/sign-in';
import {SettingsPage} from '../views/settings/settings';
import {Storage} from '../views/storage';
import {WebGames} from '../views/web-games';
import {Wishlist} from '../views/wishlist';
import {receive} from './arrivals';
import {answerTray} from './before-restart';
import {followLayout} from './layout';
import {watchNews} from './news';
import {followReleases} from './releases';
import {followSaves} from './saves';
import {scrollBack} from './scroll-back';
import {Side} from './side';
import {TitleBar} from './title-bar';

export {closeWindow} from '../session/quit';

const views: Record<string, ComponentType> = {
    '': Library,
    'catalogue': Catalogue,
    'game': GamePage,
    'wishlist': Wishlist,
    'collections': Collections,
    'collection': CollectionPage,
    'discover': Discover,
    'web-games': WebGames,
    'marketplace': Marketplace,
    'preview': PreviewPage,
    'listing': ListingPage,
    'community': Community,
    ...Object.fromEntries(areas.map(({page}) => [page, ItemPage])),
    'help': Help,
    'downloads': Downloads,
    'storage': Storage,
    'settings': SettingsPage,
};

/// One page. A fault in it leaves the rest of the window usable.
function Page({name}: {name: string}) {
    const [fault, again] = useErrorBoundary();
    const Shown = views[name] ?? Library;
    return fault ? (
        <Empty title="This page cannot be shown">
            <Button onClick={again}>Try again</Button>
        </Empty>
    ) : <Shown />;
}

/// Whoever goes by the keyboard goes on where they came from, at the sheet that they were led to, or at the page's main
/// button. From the side bar, a menu or a message the next Tab leads into the page; for others the keys scroll.
function takeFocus(room: HTMLElement, from: string) {
    const at = document.activeElement!, isInPage = at !== room && room.contains(at);
    if (isTyping() || isByKeyboard() && (isInPage || at.closest('.steps'))) return;
    const back = room.querySelector<HTMLElement>(`a[href="#${CSS.escape(from)}"]`);
    const sheet = path.peek() !== page.peek() && room.querySelector<HTMLElement>('.tabs [aria-current]');
    const next = isByKeyboard() && at === document.body
        && (back?.closest('.tabs')?.querySelector<HTMLElement>('[aria-current]') ?? back
            ?? (sheet || room.querySelector<HTMLElement>('.primary:not([tabindex]), .buttons button, .window a, '
                + '.tabs [aria-current], a:not(.tabs *)')));
    (next || room).focus({preventScroll: true});
}

function View() {
    const room = useRef<HTMLElement>(null), before = useRef('');
    const now = page.value;
    useLayoutEffect(() => {
        const from = before.current, top = returnTo();       // a shorter page scrolls by itself, before it is drawn
        const ended = new AbortController();
        before.current = now;
        unsay();
        for (const one of document.querySelectorAll<HTMLElement>('[popover=auto]:popover-open')) one.hidePopover();
        void (async () => {
            await nextFrame();
            if (room.current) void scrollBack(room.current, top, ended);
            await nextFrame();                               // a long list is drawn where it was scrolled to
            await nextFrame();
            if (room.current) takeFocus(room.current, from);
        })();
        return () => ended.abort();
    }, [now]);
    return (
        <main ref={room} class="scroller" tabIndex={-1} onScroll={event => leaveAt(event.currentTarget.scrollTop)}>
            {warning.value && <p class="warning" role="status">{warning}</p>}
            {isLoaded.value ? <Page key={now} name={place.value} /> : libraryRefusal.value && (
                <Unshown title="Your library cannot be shown" refusal={libraryRefusal} look={refresh} />
            )}
        </main>
    );
}

/// Offline there are only the games that can be played.
export function SignedIn() {
    const isOnline = account.value?.phase === 'signed-in';
    useEffect(() => void (isOnline && noteSignIn()), [isOnline]);
    return (
        <>
            <TitleBar hasLibrary={isOnline} />
            {isOnline ? (
                <div class="signed-in">
                    <Side />
                    <View />
                    <PointedGame />
                </div>
            ) : <Offline />}
        </>
    );
}

void loadAchievements();
receive();
followCards();
followLayout();
followUnread();
followSaves();
followWork();
followBuilds();
followPreviews();
watchNews();
followReleases();
followUpdates();
answerTray(isFreeToRestart);
