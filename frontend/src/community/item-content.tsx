// What stands on the page of an item: who made it and what can be done with it, its parts, and what people wrote below.
import type {ComponentChildren} from 'preact';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {Avatar} from '../chat/avatar';
import {isByKeyboard} from '../core/keyboard';
import {goInstead, prepareTurn} from '../core/route';
import {ago, appointment, count, joined} from '../core/words';
import {Cover} from '../cover/cover';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {confirm} from '../parts/dialog';
import {Menu} from '../parts/menu';
import {MarkedText} from '../parts/marked-text';
import {addressOf, areaNamed, people, type Area} from './areas';
import {Lost} from './form';
import type {Item, Post} from './items';
import {change} from './known';
import {Emblem} from './list';
import {send, takeUp} from './posts';
import {placeOf, write, writtenAt} from './written';

/// People write no tags: what looks like one is their text.
export const Text = ({text, atOnce}: {text: string; atOnce?: number}) =>
    <MarkedText text={text} hasTags={false} atOnce={atOnce} />;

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

export interface Props {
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

export function Head({area, item}: Props) {
    const {verbs, words, list, page, keptIn} = area, {id, title, mine, kept} = item;
    const keep = (on: boolean) => change(area, on || !verbs.leave ? 'keep' : 'leave', {id, on});
    const remove = async () => {
        const turn = prepareTurn();
        await change(area, 'remove', {id});
        turn(() => goInstead(list));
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
                {(text || about) && <Text text={text ?? about!} atOnce={atOnce} />}
            </div>
            <Toggle words={area.words.attend} isOn={kept} turn={attend} />
        </li>
    );
}

/// What comes next stands first, then what was last.
const placeInTime = ({when, at}: Item) => (when && when > Date.now() ? when - 1e15 : -(when ?? at ?? 0));

export function Parts({area, item}: Props) {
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
                <Text text={text} atOnce={atOnce} />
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
            {tried?.isLost && <Lost word="Send" change={() => takeUp(area, id, place)} />}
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

export function Posts({area, item, news}: Props & {news: string}) {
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
