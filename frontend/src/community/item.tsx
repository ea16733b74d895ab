import type {ComponentChildren} from 'preact';
import {useSignal, type ReadonlySignal} from '@preact/signals';
import {useEffect, useLayoutEffect, useMemo, useRef} from 'preact/hooks';
import {Avatar} from '../chat/avatar';
import {useAnswer} from '../core/answer';
import {isByKeyboard, isTyping, nextFrame} from '../core/keyboard';
import {followed, goInstead, path, place, place2, returnTo} from '../core/route';
import {ago, appointment, count, joined} from '../core/words';
import {Cover} from '../cover/cover';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {Progress} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {Menu} from '../parts/menu';
import {ReleaseNotes} from '../parts/release-notes';
import {keepStill} from '../parts/still';
import {Unshown} from '../parts/unshown';
import {addressOf, areaNamed, areas, creators, people, type Area} from './areas';
import {Form, Lost, type Purpose} from './form';
import type {Item, Post} from './items';
import {change, isWhole, itemOf, lookAtItem} from './known';
import {Emblem} from './list';
import {Person} from './person';
import {CreatorPictures} from './pictures';
import {send} from './posts';
import {idOf, placeOfText, recognise, writeAnew} from './texts';
import {placeOf, unsentAbout, write, writtenAt} from './written';
import './item.css';

/// People write no tags: what looks like one is their text.
const Written = ({text, atOnce}: {text: string; atOnce?: number}) =>
    <ReleaseNotes notes={text} hasTags={false} atOnce={atOnce} />;

/// There may be hundreds below one another.
const atOnce = 6_000;

const Author = ({author, by}: Pick<Post, 'author' | 'by'>) =>
    (author ? <a href={`#/${people.page}/${author}`}>{by ?? author}</a> : <>{by}</>);

interface ToggleProps {
    words?: [string, string];
    isOn?: boolean;
    turn: (on: boolean) => Promise<unknown>;
}

/// A button for something that the player does or does not; without words there is none.
function Toggle({words, isOn, turn}: ToggleProps) {
    return words && (
        <Button icon={isOn ? 'check' : 'plus'} act={() => turn(!isOn)}>{words[isOn ? 1 : 0]}</Button>
    );
}

interface Props {
    area: Area;
    item: Item;
}

/// What is known of it, each with the way there.
function Facts({area, item: {title, author, by, at, when, projectId, count: keepers}}: Props) {
    const facts: ComponentChildren[] = [
        by !== title && (author || by) && <Author author={author} by={by} />, when ? appointment(when) : at && ago(at),
        projectId && <a href={`#/game/${projectId}`}>{gameOf(projectId).title}</a>,
        !!keepers && area.words.keeper && count(keepers, area.words.keeper),
    ];
    return <small class="facts-line">{facts.filter(Boolean).map((fact, at) => <span key={at}>{fact}</span>)}</small>;
}

function Head({area, item}: Props) {
    const {verbs, words, list, page, keptIn} = area, {id, title, mine, kept} = item;
    const keep = (on: boolean) => change(area, on || !verbs.leave ? 'keep' : 'leave', {id, on});
    const remove = async () => {
        await change(area, 'remove', {id});
        goInstead(list);
    };
    const canRemove = mine && verbs.remove, canReport = !mine && verbs.report;
    return (
        <header class="page-head">
            <h1>{title}</h1>
            <div class="tools buttons">
                {!mine && <Toggle words={words.keep} isOn={kept} turn={keep} />}
                {kept && keptIn && <a class="button plain" href={`#${keptIn[1]}`}>{keptIn[0]}</a>}
                {mine && verbs.change && <a class="button plain" href={`#/${page}/${id}/change`}>Change</a>}
                {(canRemove || canReport) && (
                    <Menu label={`More about ${title}`} icon="more">
                        {canReport && <a class="button" href={`#/${page}/${id}/report`}>Report…</a>}
                        {canRemove && (
                            <Button class="danger" onClick={() =>
                                confirm(`${words.remove}?`, 'It is gone for everybody then.', 'Remove', remove)}>
                                {words.remove}…
                            </Button>
                        )}
                    </Menu>
                )}
            </div>
            <Facts area={area} item={item} />
        </header>
    );
}

/// An event, news, a recommended game; on a person's page what they wrote elsewhere.
function Part({area, whole, item}: {area: Area; whole: Item; item: Item}) {
    const {id, title, text, about, when, at, by, author, projectId, kept, count: coming} = item;
    const from = areaNamed(item.area), address = from ? addressOf(item, from) : projectId && `/game/${projectId}`;
    const game = projectId ? gameOf(projectId) : null;
    const attend = (on: boolean) => change(area, 'keep', {id: whole.id, itemId: id, on});
    return (
        <li id={id} class="part">
            {game && !when ? <Cover id={game.id} title={game.title} category={game.category} />
                : <Emblem item={{...item, author: author ?? whole.author, by: by ?? whole.by}} />}
            <div>
                <h3>{address ? <a href={`#${address}`}>{title}</a> : title}</h3>
                <small>
                    {joined(', ', when ? appointment(when) : at ? ago(at) : '',
                        !!coming && !!area.words.attend && count(coming, 'player'))}
                </small>
                {(text || about) && <Written text={text ?? about!} atOnce={atOnce} />}
            </div>
            <Toggle words={area.words.attend} isOn={kept} turn={attend} />
        </li>
    );
}

/// What comes next stands first, then what was last.
const placeInTime = ({when, at}: Item) => (when && when > Date.now() ? when - 1e15 : -(when ?? at ?? 0));

function Parts({area, item}: Props) {
    const {words, page, verbs, keepersAdd} = area;
    const parts = [...item.items ?? []].sort((one, other) => placeInTime(one) - placeInTime(other));
    const canAdd = verbs.add && (item.mine || keepersAdd && item.kept);
    return (parts.length > 0 || canAdd) && (
        <section>
            <h2 id="events">
                {words.parts}
                {canAdd && <a class="button plain" href={`#/${page}/${item.id}/add`}>{words.add}</a>}
            </h2>
            <ul>{parts.map(part => <Part key={part.id} area={area} whole={item} item={part} />)}</ul>
        </section>
    );
}

interface SaidProps {
    area: Area;
    whole: Item;
    post: Post;
    /// It is the first that the player had not read.
    isNews: boolean;
}

function Said({area, whole, post, isNews}: SaidProps) {
    const {id, author, by, at, text, mine} = post, {verbs, page} = area;
    const takeBack = () => change(area, 'takeBack', {id: whole.id, postId: id});
    return (
        <li id={id} class={isNews ? 'from-here' : ''}>
            <Avatar handle={author ?? id} name={by ?? ''} />
            <div>
                <small><Author author={author} by={by} /> {at && ago(at)}</small>
                <Written text={text} atOnce={atOnce} />
            </div>
            {mine ? verbs.takeBack && (
                <Button kind="quiet" icon="trash" aria-label="Take it back" onClick={() =>
                    confirm('Take it back?', 'Nobody can read it any more then.', 'Take it back', takeBack)} />
            ) : verbs.report && (
                <Menu label={`More about what ${by ?? 'they'} wrote`} icon="more">
                    <a class="button" href={`#/${page}/${whole.id}/report/${id}`}>Report…</a>
                </Menu>
            )}
        </li>
    );
}

/// Where the player writes below it. Enter begins a new line; with Ctrl it sends.
function Answer({area, id}: {area: Area; id: string}) {
    const place = placeOf(area, id, 'say'), {fields, tried} = writtenAt(place) ?? {}, text = fields?.text ?? '';
    const button = useRef<HTMLDivElement>(null), field = useRef<HTMLTextAreaElement>(null);
    useLayoutEffect(() => {
        const {style, parentElement} = field.current!;
        style.height = '0';
        parentElement!.style.height = `${Math.max(64, Math.min(320, field.current!.scrollHeight + 2))}px`;
        style.height = '100%';
    }, [text]);
    const press = (event: KeyboardEvent) => {
        if (event.key !== 'Enter' || !event.ctrlKey) return;
        event.preventDefault();
        button.current!.querySelector('button')!.click();
    };
    const showButton = () => isByKeyboard() && button.current!.scrollIntoView({block: 'nearest'});
    return (
        <div class="answer">
            {tried && <p class="sent">{tried.fields.text}</p>}
            {tried?.isLost && <Lost place={place} word="Send" />}
            <div class="grows">
                <textarea ref={field} value={text} placeholder={area.words.say} aria-label={area.words.say}
                    onInput={event => write(place, {text: event.currentTarget.value})} onKeyDown={press}
                    onFocus={showButton} />
            </div>
            <div ref={button}>
                <Button icon="send" disabled={!text.trim() && !tried} act={() => send(area, 'say', place, {id})}>
                    Send
                </Button>
            </div>
        </div>
    );
}

function Posts({area, item, news}: Props & {news: string}) {
    const {words, verbs} = area, posts = item.posts ?? [];
    return (posts.length > 0 || verbs.say) && (
        <section>
            <h2 id="posts">{words.posts}</h2>
            <ol class="posts">
                {posts.map(post => (
                    <Said key={post.id} area={area} whole={item} post={post} isNews={post.id === news} />
                ))}
            </ol>
            {verbs.say && <Answer area={area} id={item.id} />}
        </section>
    );
}

const purposes: Purpose[] = ['change', 'add', 'report'];

/// The first post that was new when the player came; what arrives while they look needs no mark.
function useNews(area: Area, id: string) {
    const news = useSignal<string | null>(null);
    const look = async () => {
        if (id === 'new') return;
        const unread = await lookAtItem(area, id), posts = itemOf(area, id)?.posts ?? [];
        recognise(area, id);
        news.value ??= unread && posts.filter(({mine}) => !mine).at(-unread)?.id || '';
    };
    return {news: news.value ?? '', look};
}

/// Shows a part of the page, once that is drawn and the page has found its own place. Whoever comes back to what a link
/// named goes on where they were.
function useShown(linked: string, news: string) {
    const page = useRef<HTMLElement>(null), still = useRef<ReturnType<typeof keepStill>>(null), {value: turn} = followed;
    const isBack = useMemo(() => returnTo() > 0, [turn, linked]), id = isBack ? news : linked || news;
    useLayoutEffect(() => {
        still.current = keepStill(page.current!);
        return still.current.end;
    }, []);
    useEffect(() => {
        const show = () => {
            const part = document.getElementById(id);
            if (!part) return;
            still.current!.show(part);
            if (!isByKeyboard() || isTyping()) return;
            part.tabIndex = -1;                              // the next Tab goes on from there
            part.focus({preventScroll: true});
        };
        if (id) void nextFrame().then(nextFrame).then(show);
    }, [id, turn]);
    return page;
}

/// What the player was writing about something that is gone.
function Unsent({area, id}: {area: Area; id: string}) {
    const text = unsentAbout(area, id)?.text;
    const write = () => {
        writeAnew(area, id);
        goInstead(`/${area.page}/new`);
    };
    return text ? (
        <>
            <label class="field">Not sent<textarea readOnly rows={8} value={text} /></label>
            {area.verbs.write && !unsentAbout(area, 'new') && (
                <footer class="buttons"><Button onClick={write}>{area.words.write}</Button></footer>
            )}
        </>
    ) : null;
}

interface WholeProps extends Props {
    /// The service has told all of it.
    isWhole: boolean;
    /// Which part of it was linked to.
    linked: string;
    news: string;
    refusal: ReadonlySignal<string>;
    look: () => Promise<void>;
}

function Whole({area, item, isWhole, linked, news, refusal, look}: WholeProps) {
    const page = useShown(isWhole ? linked : '', isWhole ? news : ''), text = item.text || area !== people && item.about;
    return (
        <article ref={page} class="page item">
            <Head area={area} item={item} />
            {refusal.value && <Unshown refusal={refusal} look={look} />}
            {area === people && <Person item={item} />}
            {area === creators && <CreatorPictures item={item} />}
            {text && <Written text={text} />}
            {isWhole ? (
                <>
                    <Parts area={area} item={item} />
                    <Posts area={area} item={item} news={news} />
                </>
            ) : !refusal.value && <Progress label="The rest is on its way" />}
        </article>
    );
}

/// One item, whatever it is, or the next of the player's own. Behind its own address stands what is done with it, or
/// what of it was linked to.
function Opened({area, id}: {area: Area; id: string}) {
    const [, , , what = '', postId] = path.value.split('/'), item = itemOf(area, id), last = useRef(item);
    const {news, look: lookHere} = useNews(area, id), {refusal, look} = useAnswer(lookHere, [area, id], 20);
    const isNew = place2.value === 'new', isThere = isWhole(area, id);
    /// What was new is published by now, and the player has not written on.
    const isOut = isNew && item && !item.draft && !writtenAt(placeOfText(area, id));
    const purpose = isNew ? !isOut && 'change' : purposes.find(one => one === what);
    last.current = item ?? last.current;
    const isGone = !item && !!last.current;
    // A change may have found it gone; why, the service tells here.
    useEffect(() => void (isGone && !refusal.peek() && look()), [isGone]);
    if (id === 'new') return <Form area={area} purpose="write" />;
    if (!item || purpose && !isThere)
        return (
            <div class="page">
                {refusal.value ? (
                    <Unshown title="This cannot be shown" refusal={refusal} look={look}>
                        {area.list && <a class="button plain" href={`#${area.list}`}>{area.words.title}</a>}
                    </Unshown>
                ) : <Progress label="It is on its way" />}
                {refusal.value && <Unsent area={area} id={last.current?.id ?? id} />}
            </div>
        );
    if (purpose) return <Form area={area} purpose={purpose} item={item} postId={postId} />;
    const isPart = item.items?.some(part => part.id === id);               // a group is found by its events too
    return (
        <Whole area={area} item={item} isWhole={isThere} linked={what || (isPart ? id : '')} news={news}
            refusal={refusal} look={look} />
    );
}

export function ItemPage() {
    const area = areas.find(({page}) => page === place.value)!;
    return <Opened area={area} id={idOf(area, place2.value)} />;
}
