import type {TargetedSubmitEvent} from 'preact';
import {signal, useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {GameRecordings, hasCaptures, useRecordings} from '../captures/recordings';
import {invoke, Refusal} from '../core/api';
import * as memory from '../core/memory';
import type {WebVisit} from '../core/records';
import {account, webGaming} from '../core/state';
import {ago} from '../core/words';
import {gameOf} from '../library/games';
import {
    clearGamingBrowser, gamingBrowser, gamingBrowserTitle, isPrivate, openAddress, stopGame,
} from '../library/play';
import {Button} from '../parts/button';
import {Tick} from '../parts/controls';
import {attempt} from '../parts/refusal';
import {Covers} from './game-list';
import {pinWebGame} from './web-game-form';
import './web-games.css';

const isPinned = (address: string) => webGaming.value!.pinnedGames.some(({url}) => url === address);

/// One address at a time: what is open is closed before the next.
function AddressBar() {
    const typed = useSignal('');
    const open = () => openAddress(typed.value);
    const submitted = (event: TargetedSubmitEvent<HTMLFormElement>) => {
        event.preventDefault();
        if (!webGaming.value!.browserRunning) return;         // the button does it
        void attempt(event.currentTarget.querySelector('button')!, () => {
            throw new Refusal('Close what is open first.');
        });
    };
    return (
        <form class="address-bar" onSubmit={submitted}>
            <input type="text" aria-label="Address" maxLength={1024} value={typed}
                placeholder="The address of a web game or a cloud gaming site"
                onInput={event => (typed.value = event.currentTarget.value)} />
            {webGaming.value!.browserRunning ? (
                <Button key="close" icon="stop" act={() => stopGame(gamingBrowser, gamingBrowserTitle)}>
                    Close what is open
                </Button>
            ) : <Button key="open" kind="primary" type="submit" icon="play" act={open}>Open</Button>}
            <Button icon="pin" onClick={() => pinWebGame({url: typed.value})}>Pin…</Button>
            <Tick isOn={isPrivate.value} change={isOn => (isPrivate.value = isOn)}>
                Private session{' '}
                <small>Leaves no trace on this PC.</small>
            </Tick>
        </form>
    );
}

function Visit({visit: {url, title, visitedAt}}: {visit: WebVisit}) {
    const {host, pathname} = new URL(url), isOpen = webGaming.value!.browserRunning;
    return (
        <li>
            <Button kind="quiet" disabled={isOpen} act={() => openAddress(url, title)}>
                <span dir="auto">{title}</span>
                <small dir="auto">{host}{pathname !== '/' && pathname}</small>
            </Button>
            <small>{ago(visitedAt)}</small>
            {!isPinned(url) && (
                <Button kind="quiet" icon="pin" aria-label={`Pin ${title}`} title="Pin"
                    onClick={() => pinWebGame({url, title})} />
            )}
        </li>
    );
}

/// The account whose player was here last.
const guest = signal(memory.read('plays web games'));
const setGuest = (accountKey: string) => {
    memory.write('plays web games', accountKey);
    guest.value = accountKey;
};

/// The sites know this PC, not who sits at it.
function OtherSignIns() {
    const now = account.value!.accountKey!, isOther = !!guest.value && guest.value !== now;
    const isAsked = isOther && webGaming.value!.history.length > 0;
    useEffect(() => void (isAsked || setGuest(now)), [isAsked, now]);
    return isAsked && (
        <div class="web-welcome" role="status">
            <p>Another player was here before you. Sites may still be signed in as them.</p>
            <div class="buttons">
                <Button onClick={clearGamingBrowser}>Clear…</Button>
                <Button kind="quiet" onClick={() => setGuest(now)}>Keep them</Button>
            </div>
        </div>
    );
}

/// The way to a first web game: Tolvu's own.
function Welcome() {
    const game = {title: 'Neural Arena', url: webGaming.value!.playground, category: 'Indie Web'} as const;
    return (
        <div class="web-welcome">
            <h2>{game.title}</h2>
            <p class="soft">
                A minute of Tolvu’s own web game. Pin what you like: it then plays with one click, here and in your
                library.
            </p>
            <div class="buttons">
                <Button icon="play" disabled={webGaming.value!.browserRunning}
                    act={() => openAddress(game.url, game.title)}>Try it</Button>
                <Button icon="pin" onClick={() => pinWebGame(game)}>Pin…</Button>
            </div>
        </div>
    );
}

export function WebGames() {
    const {pinnedGames, history} = webGaming.value!;
    useRecordings(gamingBrowser);
    const forget = () => invoke('web_gaming_clear_data', {clearHistory: true, clearSessionStorage: false});
    return (
        <div class="page">
            <header class="page-head"><h1>Web games</h1></header>
            <OtherSignIns />
            <AddressBar />
            {pinnedGames.length > 0 && (
                <section>
                    <h2>Pinned</h2>
                    <Covers isOwn isPrivate={isPrivate.value} items={pinnedGames} read={({id}) => gameOf(id)}
                        label="Pinned web games" />
                </section>
            )}
            {!isPinned(webGaming.value!.playground) && <Welcome />}
            {history.length > 0 && (
                <section>
                    <h2>
                        Recent visits
                        <Button kind="quiet" act={forget}>Forget them</Button>
                    </h2>
                    <ul class="visits">{history.map(visit => <Visit key={visit.url} visit={visit} />)}</ul>
                </section>
            )}
            {hasCaptures(gamingBrowser) && (
                <section>
                    <h2>Recordings</h2>
                    <GameRecordings game={gameOf(gamingBrowser)} />
                </section>
            )}
        </div>
    );
}
