import {useSignal, type ReadonlySignal} from '@preact/signals';
import {useEffect, useLayoutEffect, useMemo, useRef} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import type {Refusal} from '../core/api';
import {isByKeyboard, isTyping, nextFrame} from '../core/keyboard';
import {followed, goInstead, path, place, place2, returnTo} from '../core/route';
import {Button} from '../parts/button';
import {Progress} from '../parts/controls';
import {keepStill} from '../parts/still';
import {Unshown} from '../parts/unshown';
import {areas, creators, people, type Area} from './areas';
import {Form, type Purpose} from './form';
import {Head, Parts, Posts, Text, type Props} from './item-content';
import {isGone} from './items';
import {isWhole, itemOf, lookAtItem} from './known';
import {Person} from './person';
import {CreatorPictures} from './pictures';
import {recognisePost} from './posts';
import {idOf, placeOfText, recognise, writeAnew} from './texts';
import {unsentAbout, writtenAt} from './written';
import './item.css';

const purposes: Purpose[] = ['change', 'add', 'report'];

/// The first post that was new when the player came; what arrives while they look needs no mark. `isRemoved` once the
/// service has said so.
function useNews(area: Area, id: string) {
    const news = useSignal<string | null>(null), isRemoved = useSignal(false);
    const look = async () => {
        if (id === 'new') return;
        const unread = await lookAtItem(area, id).catch((refusal: Refusal) => {
            isRemoved.value ||= isGone(refusal);
            throw refusal;
        });
        const posts = itemOf(area, id)?.posts ?? [];
        news.value ??= unread && posts.filter(({mine}) => !mine).at(-unread)?.id || '';
    };
    return {news: news.value ?? '', isRemoved: isRemoved.value, look};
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

/// What the player was writing about something that does not show. Once that is gone, it can be something new.
function Unsent({area, id, isRemoved}: {area: Area; id: string; isRemoved: boolean}) {
    const text = unsentAbout(area, id)?.text;
    const write = () => {
        writeAnew(area, id);
        goInstead(`/${area.page}/new`);
    };
    return text ? (
        <>
            <label class="field">Not sent<textarea readOnly rows={8} value={text} /></label>
            {isRemoved && area.verbs.write && !unsentAbout(area, 'new') && (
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
            {text && <Text text={text} />}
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
    const {news, isRemoved, look: lookHere} = useNews(area, id);
    const {refusal, look} = useAnswer(lookHere, [area, id], 20);
    const isNew = place2.value === 'new', isThere = isWhole(area, id);
    /// What was new is published by now, and the player has not written on.
    const isOut = isNew && item && !item.draft && !writtenAt(placeOfText(area, id));
    const purpose = isNew ? !isOut && 'change' : purposes.find(one => one === what);
    last.current = item ?? last.current;
    const seen = useRef(item);
    // An answer of the service may come after its page has given it up.
    useEffect(() => {
        if (!item) return;
        recognise(area, item.id, seen.current);
        seen.current = item;
        recognisePost(area, item.id);
    }, [item]);
    const hasLeft = !item && !!last.current;
    // A change may have found it gone; why, the service tells here.
    useEffect(() => void (hasLeft && !refusal.peek() && look()), [hasLeft]);
    if (id === 'new') return <Form area={area} purpose="write" />;
    if (!item || purpose && !isThere)
        return (
            <div class="page">
                {refusal.value ? (
                    <Unshown title="This cannot be shown" refusal={refusal} look={look}>
                        {area.list && <a class="button plain" href={`#${area.list}`}>{area.words.title}</a>}
                    </Unshown>
                ) : <Progress label="It is on its way" />}
                {refusal.value && <Unsent area={area} id={last.current?.id ?? id} isRemoved={isRemoved || hasLeft} />}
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
