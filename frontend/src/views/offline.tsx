import {useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import {invoke} from '../core/api';
import {goOnline} from '../core/sign-in';
import {account} from '../core/state';
import {Cover} from '../cover/cover';
import {signOut} from '../session/sign-out';
import {search} from '../library/catalogue';
import {gameOf} from '../library/games';
import {play} from '../library/play';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {SearchField} from '../parts/search-field';
import {Window} from '../parts/window';

/// What a remembered player can do without a connection: start the games that are here.
export function Offline() {
    const {answer: games, refusal, look} = useAnswer(() => invoke('native_offline_library'), [], 3);
    const who = account.value, query = useSignal(''), found = search(games.value ?? [], query.value);
    const shelf = useRef<HTMLElement>(null), hasGames = !!games.value?.length;
    /// The first Tab leads to them, unless the player has gone somewhere already.
    useEffect(() => {
        if (hasGames && document.activeElement === document.body) shelf.current!.focus({preventScroll: true});
    }, [hasGames]);
    return (
        <main class="scroller">
            <div class="page">
                <header class="page-head">
                    <h1>Offline mode</h1>
                    <small>{who?.displayName}</small>
                    <Button kind="quiet" act={signOut}>Sign out</Button>
                </header>
                <section class="sign-in-again">
                    <p>
                        {who?.awaitsService
                            ? 'Tolvu cannot be reached. Until it answers, your installed games can be played; then this '
                                + 'window goes online by itself.'
                            : 'Offline mode is on: your installed games can be played, and nothing is fetched from the '
                                + 'network.'}
                        {' The overlay, screenshots and recordings work only online.'}
                    </p>
                    {who?.error && <p role="alert" class="reason">{who.error}</p>}
                    <Button kind="primary" act={goOnline}>Go online</Button>
                </section>
                {refusal.value && <p role="alert" class="reason">{refusal}</p>}
                {(games.value?.length ?? 0) > 12 && (
                    <SearchField label="Search your games" text={query.value} look={text => (query.value = text)}
                        enter={() => document.querySelector<HTMLElement>('.window button')?.focus()} />
                )}
                <section ref={shelf} tabIndex={-1}>
                    {found.length ? (
                        <Window items={found} least={140} gap={20} label="Installed games"
                            heightOf={width => (width * 4) / 3 + 50}
                            draw={({gameId, title, running}) => (
                                <div class="card">
                                    <Button class="card-face" disabled={running}
                                        act={() => play(gameId, 'launch_offline_game').then(look)}>
                                        <Cover id={gameId} title={title} category={gameOf(gameId).category} />
                                        <span class="card-title" dir="auto">{title}</span>
                                        <small class={running ? 'good' : ''}>{running ? 'Running' : 'Play'}</small>
                                    </Button>
                                </div>
                            )} />
                    ) : games.value && (
                        <Empty title={hasGames ? `No “${query.value.trim()}” here` : 'No game is installed'} />
                    )}
                </section>
            </div>
        </main>
    );
}
