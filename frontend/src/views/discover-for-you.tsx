import type {TargetedKeyboardEvent} from 'preact';
import {useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {isTyping, latinKey} from '../core/keyboard';
import {choose, discovery, refresh} from '../core/state';
import {count, joined} from '../core/words';
import {Backdrop} from '../cover/backdrop';
import {Cover} from '../cover/cover';
import {needsOf} from '../library/catalogue';
import {loadTags, reasonFor, startQueue, step} from '../library/discovery';
import {gameOf, type Game} from '../library/games';
import {Button} from '../parts/button';
import {Icon} from '../parts/icon';
import {resetHistory, Taste} from './discover-taste';
import './discover-for-you.css';

/// One step at a time: what is pressed meanwhile was meant for the game that is leaving.
let isMoving = false;
const once = (act: () => Promise<unknown>) => async () => {
    if (isMoving) return;
    isMoving = true;
    try {
        await act();
        await refresh();
    } finally {
        isMoving = false;
    }
};

/// What the player can say of a suggestion, and take back when it shows again.
const verdicts = [
    {field: 'wishlist', action: 'wishlist', text: 'Wishlist', icon: 'wishlist', key: 'W'},
    {field: 'followed', action: 'follow', text: 'Follow', icon: 'plus', key: 'F'},
    {field: 'ignored', action: 'ignore', text: 'Not for me', icon: 'close', key: 'X'},
] as const;

type Verdict = (typeof verdicts)[number];

/// Nothing is both wanted and unwanted.
const takeBackOthers = async (action: Verdict['action'], {id, choices: {wishlist, followed, ignored}}: Game) => {
    if (action === 'ignore' && (wishlist || followed)) await choose(id, {wishlist: false, followed: false});
    if (action !== 'ignore' && ignored) await step('restore', id);
};

const decide = ({field, action}: Verdict, game: Game) => once(async () => {
    const {id, choices} = game;
    if (choices[field]) return action === 'ignore' ? step('restore', id) : choose(id, {[field]: false});
    await takeBackOthers(action, game);
    return step(action, id);
});

/// The arrow keys and letters press the buttons that name them.
function pressByKey(event: KeyboardEvent) {
    const {target, ctrlKey, altKey, metaKey} = event, key = latinKey(event);
    const isElsewhere = (target as Element).closest?.('.taste') || document.querySelector(':modal, .menu:popover-open');
    if (ctrlKey || altKey || metaKey || isTyping() || isElsewhere) return;
    const wanted = key.length > 1 ? key : key.toUpperCase();
    document.querySelector<HTMLElement>(`.for-you [aria-keyshortcuts='${CSS.escape(wanted)}']`)?.click();
}

function Suggestion({game: {id, title, category, project, entry}}: {game: Game}) {
    return (
        <>
            <a class="suggestion-cover" href={`#/game/${id}`} tabIndex={-1} aria-hidden="true">
                <Cover id={id} title={title} category={category} />
            </a>
            <div>
                <small class="news">{entry ? 'In your library' : project && reasonFor(project)}</small>
                <h2 class={title.length > 24 ? 'long' : ''}><a href={`#/game/${id}`}>{title}</a></h2>
                <small>{joined(' · ', project?.kind, project?.original, project?.genre)}</small>
                <p>{project?.text}</p>
                {project && <small>{needsOf(project)}</small>}
            </div>
        </>
    );
}

function Stage({game, side}: {game: Game; side: string}) {
    const {id, title, category} = game;
    return (
        <section class="stage" aria-label="Suggestion">
            <Backdrop key={`${id} behind`} id={id} title={title} category={category} />
            <div key={id} class={`suggestion from-${side}`} aria-live="polite"><Suggestion game={game} /></div>
            <div class="buttons">
                {verdicts.map(verdict => (
                    <Button key={verdict.key} kind={verdict.action === 'wishlist' ? 'primary' : 'plain'}
                        icon={verdict.icon} aria-label={`${verdict.text}: ${title}`}
                        aria-pressed={game.choices[verdict.field]} aria-keyshortcuts={verdict.key}
                        act={decide(verdict, game)}>{verdict.text} <kbd>{verdict.key}</kbd></Button>
                ))}
            </div>
        </section>
    );
}

/// What came of the dozen.
function Summary({queue}: {queue: string[]}) {
    const games = queue.map(gameOf), wished = games.filter(({choices}) => choices.wishlist);
    const followed = games.filter(({choices}) => choices.followed && !choices.wishlist);
    const kept = joined(', ',
        wished.length > 0 && `${count(wished.length, 'game')} on your wishlist`,
        followed.length > 0 && `${count(followed.length, 'game')} to follow`);
    return (
        <section class="stage ending">
            {kept && <Backdrop {...(wished[0] ?? followed[0])} />}
            {kept && (
                <ul class="kept">
                    {[...wished, ...followed].map(({id, title, category}) => (
                        <li key={id}>
                            <a href={`#/game/${id}`} aria-label={title}>
                                <Cover id={id} title={title} category={category} />
                            </a>
                        </li>
                    ))}
                </ul>
            )}
            <h2>{kept || 'Nothing for you this time'}</h2>
            <p>
                {kept ? 'There is more to see whenever you like.'
                    : 'Say what you like, and the next round fits better.'}
            </p>
            <div class="buttons">
                <Button kind="primary" icon="discover" aria-keyshortcuts="ArrowRight" act={once(startQueue)}>
                    Next round
                </Button>
                {wished.length > 0 && <a class="button" href="#/wishlist">Open the wishlist</a>}
            </div>
        </section>
    );
}

/// Without a queue one begins by itself, unless nothing is left to suggest.
function Beginning() {
    const refusal = useSignal('');
    const begin = once(() => startQueue());
    useEffect(() => {
        begin().catch(({message}) => (refusal.value = message));
    }, []);
    return (
        <section class="stage ending">
            {refusal.value && (
                <>
                    <h2>That was everything</h2>
                    <p role="alert">{refusal}</p>
                    <div class="buttons">
                        <Button kind="primary" act={begin}>Look again</Button>
                        <Button onClick={resetHistory}>Reset viewed history…</Button>
                    </div>
                </>
            )}
        </section>
    );
}

/// Where the player is among the dozen, and the way through it.
function Dozen({queue, cursor}: {queue: string[]; cursor: number}) {
    const isOver = cursor === queue.length;
    return (
        <nav class="dozen" aria-label="Suggestions">
            <Button kind="quiet" icon="back" aria-label="Back" aria-keyshortcuts="ArrowLeft" disabled={cursor === 0}
                act={once(() => step('back'))} />
            <ol aria-label={isOver ? 'All seen' : `${cursor + 1} of ${queue.length}`}>
                {queue.map((id, at) => {
                    const {title, category, choices} = gameOf(id);
                    const verdict = at < cursor && verdicts.find(({field}) => choices[field]);
                    return (
                        <li key={id} class={at < cursor ? 'seen' : ''}
                            aria-current={at === cursor ? 'step' : undefined}>
                            <Cover id={id} title={title} category={category} />
                            {verdict && <Icon name={verdict.icon} />}
                        </li>
                    );
                })}
            </ol>
            <Button kind="quiet" icon="forward" class="go-on" aria-keyshortcuts="ArrowRight" disabled={isOver}
                act={once(() => step('next', queue[cursor]))}>Next</Button>
        </nav>
    );
}

export function ForYou() {
    const {queue, cursor} = discovery.value!, isTasteOpen = useSignal(false);
    const last = useRef({cursor, side: 'right'});
    if (last.current.cursor !== cursor) last.current = {cursor, side: cursor < last.current.cursor ? 'left' : 'right'};
    useEffect(() => {
        void loadTags().catch(() => {});
        addEventListener('keydown', pressByKey);
        return () => removeEventListener('keydown', pressByKey);
    }, []);
    /// In a small window it lies over the suggestion.
    const leaveTaste = (event: TargetedKeyboardEvent<HTMLElement>) => {
        if (event.key !== 'Escape' || !isTasteOpen.value || document.querySelector('.menu:popover-open')) return;
        event.preventDefault();
        isTasteOpen.value = false;
        event.currentTarget.querySelector<HTMLElement>('.beside-tabs')!.focus();
    };
    return (
        <div class="for-you" onKeyDown={leaveTaste}>
            <Button kind="quiet" icon="settings" class="beside-tabs" aria-expanded={isTasteOpen.value}
                onClick={() => (isTasteOpen.value = !isTasteOpen.value)}>What you like</Button>
            {isTasteOpen.value && <Taste />}
            {cursor < queue.length ? <Stage game={gameOf(queue[cursor])} side={last.current.side} />
                : queue.length ? <Summary queue={queue} /> : <Beginning />}
            {queue.length > 0 && <Dozen queue={queue} cursor={cursor} />}
        </div>
    );
}
