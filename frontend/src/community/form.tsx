import {useSignal} from '@preact/signals';
import {useEffect, useLayoutEffect, useRef} from 'preact/hooks';
import type {Refusal} from '../core/api';
import {goInstead, path, place2, prepareTurn} from '../core/route';
import {atTimeOfDay, startOfDayIn} from '../core/words';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {confirm} from '../parts/dialog';
import {tell} from '../parts/toast';
import type {Area} from './areas';
import {Input} from './input';
import type {Item} from './items';
import {send, takeUp} from './posts';
import {
    goesOnAnew, idOf, isOutdated, keepMine, placeOfText, publish, saveDraft, textsOf, throwAway,
} from './texts';
import {forget, placeOf, write, writtenAt, type Fields} from './written';
import './form.css';

/// Keeps a draft of what nobody else sees yet, every ten seconds and when the player leaves. From then on it stands in
/// the list, too. Answers why that was refused.
function useDraft(area: Area, id: string, isDraft: boolean) {
    const refusal = useSignal('');
    useEffect(() => {
        if (!isDraft) return;
        const from = path.peek();
        let isSaving = false;
        const save = async () => {
            isSaving = true;
            refusal.value = await saveDraft(area, id).then(() => '', ({message}: Refusal) => message);
            isSaving = false;
        };
        const leave = () => {
            const place = placeOfText(area, idOf(area, id));
            if (path.peek() !== from && writtenAt(place)?.isSaved) forget(place);
        };
        const timer = setInterval(() => isSaving || save(), 10_000);
        return () => {
            clearInterval(timer);
            void save().then(leave);
        };
    }, [id, isDraft]);
    return refusal.value;
}

/// What is there is newer than what the player began with.
function Outdated({area, id}: {area: Area; id: string}) {
    const place = placeOfText(area, id), isSaved = writtenAt(place)?.isSaved;
    useLayoutEffect(() => {
        if (isSaved) forget(place);                           // so it shows
    }, [isSaved]);
    return (
        <div class="buttons">
            <small class="reason" role="status">This was changed elsewhere meanwhile.</small>
            <a class="button quiet" href={`#/${area.page}/${id}`}>See what is there</a>
            <Button kind="quiet" onClick={() => keepMine(area, id)}>Keep mine</Button>
        </div>
    );
}

/// Nobody can change it once it is there, so it is sent again as it was.
export const Lost = ({word, change}: {word: string; change: () => Promise<unknown>}) => (
    <div class="buttons">
        <small class="reason" role="status">No answer came. “{word}” tries again, and it is there only once.</small>
        <Button kind="quiet" act={change}>Change it</Button>
    </div>
);

export type Purpose = 'write' | 'change' | 'add' | 'report';

interface Props {
    area: Area;
    purpose: Purpose;
    /// What is changed, added to or reported; of what people wrote there, perhaps only this.
    item?: Item;
    postId?: string;
}

interface Asked {
    heading: string;
    fields: (keyof Fields)[];
    /// What sends it.
    word: string;
}

/// What the page asks for, and in which words.
function asked({area: {fields, parts, words}, purpose, item, postId}: Props): Asked {
    const word = words.publish ?? 'Publish', post = item?.posts?.find(({id}) => id === postId);
    switch (purpose) {
        case 'write': return {heading: words.write!, fields, word};
        case 'change':
            return item!.draft ? {heading: words.write!, fields, word}
                : {heading: `Change “${item!.title}”`, fields, word: 'Save'};
        case 'add': return {heading: words.add!, fields: parts!, word};
        case 'report': {
            const what = post ? `what ${post.by ?? 'they'} wrote` : `“${item!.title}”`;
            return {heading: `Report ${what}`, fields: ['reason'], word: 'Report'};
        }
    }
}

/// What recommends a game is called as that is.
function titleOf(gameId = '') {
    if (!gameId) throw new Error('Choose a game.');
    return gameOf(gameId).title;
}

/// Answers where it can be read, unless the player has written on.
async function sendText(area: Area, from: string) {
    const {id, isUnsent} = await publish(area, from);
    if (isUnsent) tell('What you wrote since is not sent yet.');
    return isUnsent ? '' : `/${area.page}/${id}`;
}

async function sendPost({area, purpose, item, postId}: Props, place: string, {when, projectId}: Fields) {
    const isOver = Number(when) < Date.now(), isFirstTry = !writtenAt(place)?.tried;
    if (isOver && isFirstTry) throw new Error('This time is over. Choose another one.');
    const title = purpose === 'add' && !area.parts!.includes('title') && titleOf(projectId);
    const now = await send(area, purpose, place,
        {...item && {id: item.id}, ...postId && {postId}, ...title && {title}});
    if (purpose === 'report') tell('Thank you. Somebody will look at it.');
    return now ? `/${area.page}/${now.id}` : area.list || '/';
}

/// Eight in the evening, tomorrow.
const nextEvening = () => atTimeOfDay(startOfDayIn(1), 20 * 60);

/// A page on which something is filled in. What it is about may change meanwhile: that stays as the player has it.
export function Form(props: Props) {
    const {area, purpose, item, postId} = props, {heading, fields, word} = asked(props), id = item?.id ?? 'new';
    const isChange = purpose === 'change', canChange = isChange || purpose === 'write' && !!area.verbs.change;
    const form = useRef<HTMLFormElement>(null);
    const place = canChange ? placeOfText(area, id) : placeOf(area, id, `${purpose} ${postId ?? ''}`);
    const isDraft = !!area.verbs.save && (purpose === 'write' || isChange && !!item!.draft);
    const mine = writtenAt(place), sent = canChange ? undefined : mine?.tried;
    const begun: Fields = isChange ? textsOf(item!)
        : {projectId: path.value.split('/')[item ? 4 : 3] ?? '', when: `${nextEvening()}`};
    const values: Fields =
        {...Object.fromEntries(fields.map(field => [field, begun[field] ?? ''])), ...(sent ?? mine)?.fields};
    /// What is there may change elsewhere too, so only what the player fills in here is kept.
    const keep = (filled: Fields) => (isChange ? write(place, filled, item!.revision)
        : write(place, {...values, ...filled}));
    const refusal = useDraft(area, id, isDraft);
    useLayoutEffect(() => form.current!.querySelector<HTMLElement>('input, textarea')!.focus(), []);

    const finish = async () => {
        const turn = prepareTurn();
        if (!mine) keep({});
        const to = await (canChange ? sendText(area, id) : sendPost(props, place, values));
        if (to) turn(() => (place2.peek() === 'new' || isDraft ? goInstead(to) : history.back()));
    };

    const isOld = isChange && isOutdated(area, id), isKept = !!mine || isDraft && isChange;
    /// Nobody could take it back once it is there.
    const isUnderWay = !!sent && !sent.isLost;
    const away = isChange && (!isDraft || isOld) ? 'Undo the changes' : 'Throw it away';
    const discard = async (isAsked: () => boolean) => {
        const turn = prepareTurn();
        if (!canChange) forget(place);
        else if (!await throwAway(area, id, isAsked)) return tell('This is published by now, and stays.');
        if (isAsked()) turn(() => history.back());
        else if (goesOnAnew(id)) turn(() => goInstead(`/${area.page}/new`));
    };
    const changeSent = async () => {
        const turn = prepareTurn();
        if (!await takeUp(area, id, place)) turn(() => history.back());
    };
    const leave = () => (isKept ? confirm(`${away}?`, 'What you wrote here is gone then.', away, discard)
        : history.back());
    return (
        <form ref={form} class="page written" onSubmit={event => event.preventDefault()}>
            <header class="page-head"><h1 dir="auto">{heading}</h1></header>
            <fieldset disabled={!!sent}>
                {fields.map(field => (
                    <Input key={field} field={field} value={values[field] ?? ''}
                        change={value => keep({[field]: value})} />
                ))}
            </fieldset>
            <footer class="buttons">
                <Button kind="primary" act={finish}>{word}</Button>
                <Button kind="quiet" disabled={isUnderWay} onClick={leave}>{isKept ? `${away}…` : 'Cancel'}</Button>
                <small class={refusal && 'reason'} role="status">
                    {refusal || mine?.isSaved && 'Saved as a draft'}
                </small>
            </footer>
            {isOld && <Outdated area={area} id={id} />}
            {sent?.isLost && <Lost word={word} change={changeSent} />}
        </form>
    );
}
