import {useEffect, useLayoutEffect, useRef} from 'preact/hooks';
import {Avatar} from '../chat/avatar';
import {useAnswer, useSettled} from '../core/answer';
import {path} from '../core/route';
import {choose} from '../core/state';
import {ago, appointment, count, joined, weekday} from '../core/words';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {Empty, Progress} from '../parts/controls';
import {Icon} from '../parts/icon';
import {Unshown} from '../parts/unshown';
import {Window} from '../parts/window';
import {addressOf, calendar, type Area} from './areas';
import type {Item} from './items';
import {listOf, lookAtList, lookFurther, searched, type Question} from './known';
import {beginAnother} from './texts';
import {unsentAbout} from './written';
import './list.css';

/// Who wrote it; of what takes place, the day.
export function Emblem({item: {when, author, by, title}}: {item: Item}) {
    if (!when) return <Avatar handle={author ?? title} name={by ?? title} />;
    const [, day, month] = weekday(when).split(' ');
    return <span class="day" aria-hidden="true">{month}<b>{day}</b></span>;
}

/// The game's own choice, so that its release is told like any other.
function Follow({gameId}: {gameId: string}) {
    const {title, choices: {followed}} = gameOf(gameId), word = followed ? 'Following' : 'Follow';
    return (
        <Button kind="quiet" icon={followed ? 'check' : 'plus'} aria-label={`${word} ${title}`}
            act={() => choose(gameId, ({followed}) => ({followed: !followed}))}>
            {word}
        </Button>
    );
}

function Row({area, item}: {area: Area; item: Item}) {
    const {title, about, by, at, when, projectId, unread, draft, kept} = item;
    const unsent = unsentAbout(area, item.id)?.text?.trim();
    const {keep, keeper} = area.words, keepers = item.count && keeper ? count(item.count, keeper) : by ?? '';
    const game = projectId && gameOf(projectId).title;
    return (
        <div class={`item-row ${unread ? 'unread' : ''}`}>
            <a href={`#${addressOf(item, area)}`}>
                <Emblem item={item} />
                <span>
                    <strong dir="auto">{title}</strong>
                    {unsent ? <small class="led">Not sent: <span dir="auto">{unsent}</span></small>
                        : <small dir="auto">{about}</small>}
                </span>
                <span>
                    {draft ? <b class="news">Draft</b> : game !== title && <span dir="auto">{game}</span>}
                    <small dir="auto">
                        {when ? appointment(when)
                            : joined(' · ', kept ? keep?.[1] : keepers, at && !area.parts ? ago(at) : '')}
                    </small>
                </span>
                {!!unread && <b class="badge" aria-label={`${unread} new`}>{unread}</b>}
            </a>
            {area === calendar && (
                <span class="follow">{projectId && !item.area && <Follow gameId={projectId} />}</span>
            )}
        </div>
    );
}

const height = 56, gap = 2;

/// What comes in above moves nothing from under the player's eyes.
function useStill(items: Item[]) {
    const list = useRef<HTMLDivElement>(null), before = useRef(items);
    useLayoutEffect(() => {
        const scroller = list.current!.closest('.scroller')!, window = list.current!.querySelector('.window');
        const above = scroller.getBoundingClientRect().top - (window?.getBoundingClientRect().top ?? 0);
        const first = Math.ceil(above / (height + gap)), id = before.current[first]?.id;
        const now = items.findIndex(item => item.id === id);
        if (window && first > 0 && now >= 0) scroller.scrollTop += (now - first) * (height + gap);
        before.current = items;
    }, [items]);
    return list;
}

/// Comes before the player reaches the end of what there is.
function Further({question, items}: {question: Question; items: Item[]}) {
    const end = useRef<HTMLDivElement>(null), further = () => lookFurther(question);
    useEffect(() => {
        const root = end.current!.closest('.scroller');
        const nears = new IntersectionObserver(([{isIntersecting}]) =>
            void (isIntersecting && further().catch(() => {})), {root, rootMargin: '2000px'});
        nears.observe(end.current!);
        return () => nears.disconnect();
    }, [items]);
    return <div ref={end} class="buttons"><Button act={further}>Show more</Button></div>;
}

const none: Item[] = [];

/// All that an area has, or what it has about the game that the address names.
export function List({area}: {area: Area}) {
    const {list, page, verbs, words} = area, address = path.value, game = address.slice(list.length + 1);
    const question = {area, game, words: useSettled((searched.value[address] ?? '').trim())};
    const known = listOf(question), items = known?.items ?? none, still = useStill(items);
    const {refusal, look} = useAnswer(() => lookAtList(question), [area, game, question.words], 60);
    const opened = useRef(address);
    useLayoutEffect(() => {
        if (opened.current !== address) still.current!.closest('.scroller')!.scrollTop = 0;
        opened.current = address;
    }, [address]);
    return (
        <div ref={still} class="items">
            {(game || verbs.write) && (
                <div class="filters">
                    {verbs.write && (
                        <a class="button plain" href={`#/${page}/new${game && `/${game}`}`}
                            onClick={() => beginAnother(area)}>
                            <Icon name="plus" />
                            <span>{words.write}</span>
                            {unsentAbout(area, 'new') && <small class="news">Not sent</small>}
                        </a>
                    )}
                    {game && (
                        <a class="button quiet" href={`#${list}`} data-hint="Show all">
                            <span>About {gameOf(game).title}</span>
                            <Icon name="close" />
                        </a>
                    )}
                </div>
            )}
            {refusal.value && (
                <Unshown title={known ? undefined : `${words.title} cannot be shown`} refusal={refusal} look={look} />
            )}
            {known ? (
                <>
                    <Window items={items} least={0} gap={gap} heightOf={() => height} label={words.title}
                        draw={item => <Row area={area} item={item} />} />
                    {known.more && <Further question={question} items={items} />}
                    {!items.length && (
                        <Empty title={question.words ? `No “${question.words}” here` : 'Nothing here yet'}>
                            {!question.words && <p>{words.empty}</p>}
                        </Empty>
                    )}
                </>
            ) : !refusal.value && <Progress label={`${words.title} are on their way`} />}
        </div>
    );
}
