import {useSignal} from '@preact/signals';
import {useEffect, useLayoutEffect, useRef} from 'preact/hooks';
import type {Refusal} from '../core/api';
import {goInstead, path} from '../core/route';
import {startOfDay, weekday} from '../core/words';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {Select, Time} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {GameField} from '../parts/game-field';
import {tell} from '../parts/toast';
import type {Area, Field} from './areas';
import {isOutdated, type Item} from './items';
import {
    create, forget, leaveDraft, placeOf, saveDraft, send, throwAway, write, writtenAt, type Fields,
} from './written';
import './form.css';

const day = 24 * 60 * 60_000;

/// One of the next days, at an hour.
function When({value, change}: {value: number; change: (value: number) => void}) {
    const start = startOfDay(value), minutes = (value - start) / 60_000;
    const days = Array.from({length: 60}, (_, at) => startOfDay(startOfDay(Date.now()) + (at + .5) * day));
    const at = (start: number, minutes: number) => change(new Date(start).setMinutes(minutes));
    return (
        <div class="field">
            When
            <div class="buttons">
                <Select label="Day" value={`${start}`} change={chosen => at(Number(chosen), minutes)}
                    options={days.map(one => [`${one}`, weekday(one)] as const)} />
                <Time label="Time" value={minutes} change={async minutes => at(start, minutes)} />
            </div>
        </div>
    );
}

interface InputProps {
    field: Field | 'reason';
    label: string;
    value: string;
    change: (value: string) => void;
}

function Input({field, label, value, change}: InputProps) {
    if (field === 'projectId') return <GameField label={label} gameId={value} choose={change} />;
    if (field === 'when') return <When value={Number(value)} change={when => change(`${when}`)} />;
    const shared = {value, onInput: ({currentTarget}: {currentTarget: {value: string}}) => change(currentTarget.value)};
    const isLong = field === 'text' || field === 'reason';
    return (
        <label class="field">
            {label}
            {isLong ? <textarea rows={field === 'text' ? 10 : 4} {...shared} /> : <input type="text" {...shared} />}
        </label>
    );
}

const labels: Record<Field | 'reason', string> = {
    title: 'Title', name: 'Name', about: 'In one line', projectId: 'Game', when: 'When', text: 'Text',
    reason: 'What is wrong with it?',
};

/// Eight in the evening, tomorrow.
const nextEvening = () => new Date(startOfDay(Date.now() + day)).setHours(20);

const textsOf = ({title, about, projectId, text}: Item): Fields =>
    ({title, name: title, about: about ?? '', projectId: projectId ?? '', text: text ?? ''});

/// Keeps a draft of what nobody else sees yet, every ten seconds and when the player leaves. From then on it stands in
/// the list, too.
function useDraft(area: Area, place: string, id: string | undefined, isDraft: boolean) {
    const refusal = useSignal<Refusal | null>(null);
    useEffect(() => {
        if (!isDraft) return;
        const from = path.peek();
        if (id) leaveDraft(area);                             // it may be this one
        const save = () => saveDraft(area, place, id).then(
            () => void (refusal.value = null), (refused: Refusal) => void (refusal.value = refused));
        const timer = setInterval(save, 10_000);
        return () => {
            clearInterval(timer);
            void save().then(() => id && path.peek() !== from && writtenAt(place)?.isSaved && forget(place));
        };
    }, [place, isDraft]);
    const mine = writtenAt(place), refused = refusal.value;
    if (!isDraft || !mine) return null;
    if (!refused) return <small role="status">{mine.isSaved ? 'Saved as a draft' : ''}</small>;
    return (
        <>
            <small class="reason" role="status">{refused.message}</small>
            {isOutdated(refused) && (
                <a class="button quiet" href={`#/${area.page}/${id ?? mine.id}`}>See what is there</a>
            )}
        </>
    );
}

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
    fields: (Field | 'reason')[];
    /// What sends it.
    word: string;
}

/// What the page asks for, and in which words.
function asked({area: {fields, parts, words}, purpose, item, postId}: Props): Asked {
    const word = words.publish ?? 'Publish', post = item?.posts?.find(({id}) => id === postId);
    switch (purpose) {
        case 'write': return {heading: words.write!, fields, word};
        case 'change': return {heading: `Change “${item!.title}”`, fields, word: item!.draft ? word : 'Save'};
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

/// A page on which something is filled in. What it is about may change meanwhile: that stays as the player has it.
export function Form(props: Props) {
    const {area, purpose, item, postId} = props, {heading, fields, word} = asked(props);
    const form = useRef<HTMLFormElement>(null);
    const place = placeOf(area, item?.id ?? 'new', `${purpose} ${postId ?? ''}`), mine = writtenAt(place);
    const begun: Fields = purpose === 'change' ? textsOf(item!)
        : {projectId: path.value.split('/')[item ? 4 : 3] ?? '', when: `${nextEvening()}`};
    const values: Fields = {...Object.fromEntries(fields.map(field => [field, begun[field] ?? ''])), ...mine?.fields};
    const isDraft = !!area.verbs.save && (purpose === 'write' || purpose === 'change' && !!item!.draft);
    /// What others see may change elsewhere too, so only what the player fills in here is kept.
    const keep = (filled: Fields) => (purpose === 'change' && !isDraft ? write(place, filled, item!.revision)
        : write(place, {...values, ...filled}));
    const standing = useDraft(area, place, item?.id, isDraft);
    useLayoutEffect(() => form.current!.querySelector<HTMLElement>('input, textarea')!.focus(), []);
    const sendIt = async () => {
        if (!item) return (await create(area, place)).id;
        const {id} = item, title = purpose === 'add' && !fields.includes('title') && titleOf(values.projectId);
        await send(area, purpose, place, {...values, id, ...postId && {postId}, ...title && {title}});
        if (purpose === 'report') tell('Thank you. Somebody will look at it.');
        return id;
    };
    /// Whoever has gone elsewhere meanwhile stays there.
    const finish = async () => {
        const from = path.peek();
        if (!mine) keep({});
        const id = await sendIt();
        if (path.peek() !== from) return;
        if (!item || isDraft) goInstead(`/${area.page}/${id}`);
        else history.back();
    };
    const isKept = !!mine || !!item?.draft && purpose === 'change';
    const discard = async () => {
        await throwAway(area, place, isDraft ? item?.id : undefined);
        history.back();
    };
    const away = purpose === 'change' && !isDraft ? 'Undo the changes' : 'Throw it away';
    const leave = () => (isKept ? confirm(`${away}?`, 'What you wrote here is gone then.', away, discard)
        : history.back());
    return (
        <form ref={form} class="page written" onSubmit={event => event.preventDefault()}>
            <header class="page-head"><h1>{heading}</h1></header>
            {fields.map(field => (
                <Input key={field} field={field} label={labels[field]} value={values[field] ?? ''}
                    change={value => keep({[field]: value})} />
            ))}
            <footer class="buttons">
                <Button kind="primary" act={finish}>{word}</Button>
                <Button kind="quiet" onClick={leave}>{isKept ? `${away}…` : 'Cancel'}</Button>
                {standing}
            </footer>
        </form>
    );
}
