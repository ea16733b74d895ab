import type {ComponentChildren, TargetedKeyboardEvent} from 'preact';
import {signal, useComputed, useSignal} from '@preact/signals';
import {useEffect, useLayoutEffect, useRef} from 'preact/hooks';
import {folded} from '../core/words';
import {gameOf} from '../library/games';
import {SearchField} from '../parts/search-field';
import type {Person, Post} from './answers';
import {Avatar} from './avatar';
import {Steps} from './relation';
import {chosen, conversationOf, find, letterTo, open, people, personOf, refusal} from './talk';
import './people.css';

const isOnline = ({status}: Person) => status !== 'offline';
const isPlaying = ({status}: Person) => status === 'playing';
const isFriend = ({relation}: Person) => relation === 'friend';

/// Whoever asks something of the player comes first, then friends by what they do now.
const groups: [title: string, belongs: (person: Person) => boolean][] = [
    ['Requests', person => person.relation === 'incoming'],
    ['Playing', person => isFriend(person) && isPlaying(person)],
    ['Online', person => isFriend(person) && isOnline(person) && !isPlaying(person)],
    ['Offline', person => isFriend(person) && !isOnline(person)],
    ['Others', person => person.relation === 'none'],
    ['Your requests', person => person.relation === 'outgoing'],
    ['Blocked', person => person.relation === 'blocked'],
];

export const gameTitle = (person: Person) =>
    (isPlaying(person) && person.gameId ? gameOf(person.gameId).title : '');

const wordsOf = ({text, clip}: Pick<Post, 'text' | 'clip'>) => text || (clip ? `“${clip.title}”` : '');

/// What is worth knowing at a glance: a text that waits, news, the game, else what was written last, or who it is. A
/// word before it tells what cannot be seen from it.
function lineOf(person: Person): {word?: string; text: string} {
    const {handle, about} = person, {posts = [], unread} = conversationOf.value.get(handle) ?? {}, last = posts.at(-1);
    const {draft, outgoing} = letterTo(handle), refused = outgoing.find(one => one.refusal);
    const unsent = chosen.value !== handle && (refused ? wordsOf(refused) : draft.trim());
    if (unsent) return {word: 'Not sent:', text: unsent};
    const title = !unread && gameTitle(person);
    if (title || !last) return {text: title || about};
    return {word: last.author === handle ? '' : 'You:', text: wordsOf(last)};
}

function choose(handle: string) {
    open(handle);
    document.querySelector<HTMLElement>('.conversation textarea')?.focus();
}

function Row({person}: {person: Person}) {
    const {handle, name, status} = person, unread = conversationOf.value.get(handle)?.unread ?? 0;
    /// What is typed now changes few of them. Whoever plays may begin another game.
    const line = useComputed(() => lineOf(personOf.value.get(handle) ?? person));
    const word = useComputed(() => line.value.word), text = useComputed(() => line.value.text);
    return (
        <li class={unread ? 'unread' : ''}>
            <button type="button" data-person={handle} aria-current={chosen.value === handle || undefined}
                onClick={() => choose(handle)}>
                <Avatar handle={handle} name={name} status={status} />
                <span>
                    <strong dir="auto">{name}</strong>
                    <small class="led">{word} <span dir="auto">{text}</span></small>
                </span>
                {unread > 0 && <b class="badge" aria-label={`${unread} unread`}>{unread}</b>}
            </button>
            <Steps person={person} />
        </li>
    );
}

function Group({title, of}: {title: string; of: Person[]}) {
    return of.length > 0 && (
        <section>
            <h2>{title}</h2>
            <ul>{of.map(person => <Row key={person.handle} person={person} />)}</ul>
        </section>
    );
}

const query = signal('');

interface Answer {
    /// What was looked for.
    text: string;
    of: Person[];
    refusal?: string;
}

/// Those of the whole community whom the player looks for and does not know yet. It says so when there is nobody at
/// all, or why nobody is found.
function Found({hasOthers}: {hasOthers: boolean}) {
    const found = useSignal<Answer>({text: '', of: []}), text = query.value.trim();
    useEffect(() => {
        let isWanted = true;
        const ask = async () => {
            const answer = await find({q: text}).then(
                of => ({text, of}), ({message}: Error) => ({text, of: [], refusal: message}));
            if (isWanted) found.value = answer;
        };
        const timer = setTimeout(ask, 250);
        return () => {
            isWanted = false;
            clearTimeout(timer);
        };
    }, [text, people.value]);
    if (found.value.refusal) return <p role="alert">{found.value.refusal}</p>;
    const strangers = found.value.of
        .filter(({handle, relation}) => relation !== 'self' && !personOf.value.has(handle));
    const isNobody = !hasOthers && !strangers.length && found.value.text === text;
    return isNobody ? <p role="status">No “{text}” here.</p> : <Group title="In the community" of={strangers} />;
}

const rows = () => [...document.querySelectorAll<HTMLElement>('.people [data-person]')];

const searchIn = (people: HTMLElement) => people.querySelector('input')!;

/// Whoever types a name looks for it. On a row its first blank would open a conversation, and take the rest there.
function steer(event: TargetedKeyboardEvent<HTMLElement>) {
    const {key, ctrlKey, altKey, metaKey} = event, all = rows();
    const isText = key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey;
    const at = all.indexOf((event.target as Element).closest('li')?.querySelector('[data-person]') as HTMLElement);
    if (at < 0) return;
    if (isText) return searchIn(event.currentTarget).select();
    const step = {ArrowDown: 1, ArrowUp: -1}[key];
    if (!step) return;
    event.preventDefault();
    all[at + step]?.focus();
}

export function People({children}: {children?: ComponentChildren}) {
    const list = useRef<HTMLElement>(null);
    useLayoutEffect(() => void (chosen.value || searchIn(list.current!).focus()), []);
    const text = folded(query.value.trim());
    const shown = [...personOf.value.values()].sort((a, b) => a.name.localeCompare(b.name, 'en'))
        .filter(({handle, name}) => folded(name).includes(text) || handle.includes(text));
    return (
        <nav ref={list} class="people" aria-label="People" onKeyDown={steer}>
            <SearchField label="Find people" text={query.value} look={text => (query.value = text)}
                enter={() => rows()[0]?.focus()} />
            <div class="scroller">
                {groups.map(([title, belongs]) => <Group key={title} title={title} of={shown.filter(belongs)} />)}
                {text && <Found hasOthers={shown.length > 0} />}
                {!text && !shown.length && (people.value ? <p>Nobody here yet.</p>
                    : !refusal.value && <p>Looking for your friends…</p>)}
            </div>
            {children}
        </nav>
    );
}
