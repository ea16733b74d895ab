import type {TargetedEvent, TargetedKeyboardEvent} from 'preact';
import {useSignal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {invoke} from '../core/api';
import {clock, dayName} from '../core/words';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {Outward} from '../parts/links';
import {Menu} from '../parts/menu';
import type {Person, Post} from './answers';
import {Avatar} from './avatar';
import {ClipOf, ShareClip} from './clips';
import {gameTitle} from './people';
import {Standing} from './relation';
import {
    change, chosen, conversationOf, drop, letterTo, personOf, send, sendAgain, write, type Message,
} from './talk';
import './conversation.css';

/// Back to the person in the list, which a narrow window shows in place of the conversation.
function leave() {
    const handle = chosen.value;
    chosen.value = '';
    requestAnimationFrame(() => document.querySelector<HTMLElement>(`[data-person="${handle}"]`)?.focus());
}

function Head({person}: {person: Person}) {
    const {handle, name, relation, status, gameId} = person, title = gameTitle(person);
    const part = (action: string, text: string, word: string) => () =>
        confirm(`${word} ${name}`, text, word, () => change(action, handle));
    return (
        <header>
            <Button kind="quiet" icon="back" aria-label="Back to everybody" onClick={leave} />
            <Avatar handle={handle} name={name} status={status} />
            <div>
                <h1 dir="auto">{name}</h1>
                {title ? (
                    <button type="button" class="doing led" data-hint="Show the game in your library"
                        onClick={() => invoke('social_open_library', {target: {screen: 'game', value: gameId!}})}>
                        Playing <span dir="auto">{title}</span>
                    </button>
                ) : (
                    <small class="doing led">
                        <span dir="auto">{status === 'offline' ? person.about : 'Online'}</span>
                    </small>
                )}
            </div>
            {relation !== 'blocked' && (
                <Menu label={`More about ${name}`} icon="more">
                    <Button act={() => invoke('social_open_library', {target: {screen: 'people', value: handle}})}>
                        Profile
                    </Button>
                    {relation === 'friend' && (
                        <Button onClick={part('remove', 'You no longer see what the other does.', 'Remove')}>
                            Remove from friends…
                        </Button>
                    )}
                    <Button class="danger" onClick={part('block', 'You no longer hear from each other.', 'Block')}>
                        Block…
                    </Button>
                </Menu>
            )}
        </header>
    );
}

const link = /(https?:\/\/\S*[^\s.,;:!?'")\]])/;

/// Every other piece of the text is a link.
const Text = ({text}: {text: string}) => !!text && (
    <p>{text.split(link).map((piece, at) => (at % 2 ? <Outward key={at} to={piece}>{piece}</Outward> : piece))}</p>
);

/// Heard only: who sees the page knows it by side and colour.
const By = ({name}: {name: string}) => <span class="by">{name}: </span>;

/// What somebody writes within a few minutes belongs together.
const isOneBreath = (one?: Post, next?: Post) =>
    one && next && one.author === next.author && next.at - one.at < 5 * 60_000;

function Posts({posts, news, with: {handle: other, name}}: {posts: Post[]; news: number; with: Person}) {
    return posts.map((post, at) => {
        const isMine = post.author !== other;
        const day = dayName(post.at), before = posts[at - 1], isLast = !isOneBreath(post, posts[at + 1]);
        return (
            <li key={at} class={`${isMine ? 'mine' : ''} ${isOneBreath(before, post) ? 'on' : ''}`}
                aria-live={isMine ? 'off' : undefined}>
                {day !== (before && dayName(before.at)) && <h2>{day}</h2>}
                {at === news && <h2 class="news">New</h2>}
                <By name={isMine ? 'You' : name} />
                <Text text={post.text} />
                {post.clip && <ClipOf clip={post.clip} other={other} isMine={isMine} />}
                {!post.text && !post.clip && <p class="soft">This message cannot be shown here.</p>}
                {isLast && <time>{clock(post.at)}</time>}
            </li>
        );
    });
}

/// On its way, or refused: then the player decides what becomes of it.
function Outgoing({to, message}: {to: string; message: Message}) {
    const {text, clip, doubt, refusal} = message;
    return (
        <li class={`mine ${refusal ? 'refused' : 'waiting'}`} aria-live="off">
            <By name="You" />
            <Text text={text} />
            {clip && <p>“{clip.title}”</p>}
            {doubt && !refusal && <small role="status">Not sent yet. It is tried again.</small>}
            {refusal && (
                <>
                    <small class="reason" role="alert">{refusal}</small>
                    <div class="buttons">
                        <Button kind="quiet" onClick={() => drop(to, message.requestKey)}>Remove</Button>
                        <Button act={() => sendAgain(to, message)}>Send again</Button>
                    </div>
                </>
            )}
        </li>
    );
}

/// Stays at the newest, unless the player reads what was before.
function useNewest(...grown: unknown[]) {
    const list = useRef<HTMLOListElement>(null), isAtEnd = useRef(true), height = useRef(0);
    const toEnd = () => {
        if (isAtEnd.current) list.current!.scrollTop = list.current!.scrollHeight;
    };
    useLayoutEffect(toEnd, grown);
    useLayoutEffect(() => {
        const sizes = new ResizeObserver(() => {
            height.current = list.current!.clientHeight;
            toEnd();
        });
        sizes.observe(list.current!);
        return () => sizes.disconnect();
    }, []);
    /// A list that has just become lower, for what is told above it, was not scrolled by the player.
    const onScroll = ({currentTarget: {scrollTop, scrollHeight, clientHeight}}: TargetedEvent<HTMLOListElement>) => {
        if (clientHeight >= height.current) isAtEnd.current = scrollHeight - scrollTop - clientHeight < 40;
    };
    return {ref: list, onScroll};
}

/// Enter sends; with Shift it begins a new line. The keys that turn pages lead through what was written before.
function Composer({to, name}: {to: string; name: string}) {
    const field = useRef<HTMLTextAreaElement>(null), text = letterTo(to).draft;
    useLayoutEffect(() => field.current!.focus(), []);
    useLayoutEffect(() => {
        const {style} = field.current!;
        style.height = '0';
        style.height = `${Math.min(160, field.current!.scrollHeight + 2)}px`;
    }, [text]);
    const press = (event: TargetedKeyboardEvent<HTMLTextAreaElement>) => {
        const pages = {PageUp: -1, PageDown: 1}[event.key];
        if (pages) {
            event.preventDefault();
            const list = event.currentTarget.closest('.conversation')!.querySelector('ol')!;
            list.scrollBy(0, pages * list.clientHeight * .8);
        }
        if (event.isComposing || event.shiftKey || !['Enter', 'Escape'].includes(event.key)) return;
        event.preventDefault();
        if (event.key === 'Escape') leave();
        else void send(to);
    };
    return (
        <footer>
            <ShareClip to={to} name={name} />
            <textarea ref={field} rows={1} value={text} placeholder="Write a message" aria-label={`Write to ${name}`}
                onInput={event => write(to, event.currentTarget.value)} onKeyDown={press} />
            <Button kind="quiet" icon="send" aria-label="Send" disabled={!text.trim()} onClick={() => {
                void send(to);
                field.current!.focus();
            }} />
        </footer>
    );
}

function With({person}: {person: Person}) {
    const {handle, name, relation} = person, thread = conversationOf.value.get(handle), posts = thread?.posts ?? [];
    const waiting = letterTo(handle).outgoing;
    /// Where the player had read to when the conversation opened, until they answer.
    const readTo = useSignal(thread?.unread ? posts.length - thread.unread : -1).value;
    const news = posts.slice(readTo).every(({author}) => author === handle) ? readTo : -1;
    return (
        <main class="conversation">
            <div>
                <Head person={person} />
                <Standing person={person} />
            </div>
            <ol class="scroller" aria-label={`Messages with ${name}`} aria-live="polite"
                {...useNewest(posts.length, waiting)}>
                {!posts.length && !waiting.length && <li class="begin">Say hello to {name}.</li>}
                <Posts posts={posts} news={news} with={person} />
                {waiting.map(message => <Outgoing key={message.requestKey} to={handle} message={message} />)}
            </ol>
            {relation !== 'blocked' && <Composer to={handle} name={name} />}
        </main>
    );
}

export function Conversation() {
    const person = personOf.value.get(chosen.value);
    return person ? <With key={person.handle} person={person} /> : (
        <main class="conversation"><Empty title="Pick somebody to write to" /></main>
    );
}
