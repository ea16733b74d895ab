import {useSignal} from '@preact/signals';
import {useEffect, useLayoutEffect, useRef} from 'preact/hooks';
import type {Refusal} from '../core/api';
import {goInstead, path} from '../core/route';
import {weekday} from '../core/words';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {Select, Time} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {GameField} from '../parts/game-field';
import {tell} from '../parts/toast';
import type {Area, Field} from './areas';
import type {Item} from './items';
import {change} from './known';
import {create, forget, placeOf, saveDraft, send, write, writtenAt, type Fields} from './written';
import './form.css';

const day = 24 * 60 * 60_000;
const startOfDay = (time: number) => new Date(time).setHours(0, 0, 0, 0);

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
    title: 'Title', name: 'Name', about: 'In one line', projectId: 'Game', when: 'When', text: 'Text', reason: 'What is wrong with it?',
};

/// Eight in the evening, tomorrow.
const nextEvening = () => new Date(startOfDay(Date.now() + day)).setHours(20);

const textsOf = ({title, about, projectId, text}: Item): Fields =>
    ({title, name: title, about: about ?? '', projectId: projectId ?? '', text: text ?? ''});

/// Keeps a draft of what nobody else sees yet, every ten seconds and when the player leaves. From then on it stands in
/// the list.
function useDraft(area: Area, place: string, id: string | undefined, isDraft: boolean) {
    const refusal = useSignal('');
    useEffect(() => {
        if (!isDraft) return;
        const from = path.peek();
        const save = () => saveDraft(area, place, id).then(
            () => void (refusal.value = ''), ({message}: Refusal) => void (refusal.value = message));
        const timer = setInterval(save, 10_000);
        return () => {
            clearInterval(timer);
            void save().then(() => path.peek() !== from && writtenAt(place)?.isSaved && forget(place));
        };
    }, [place, isDraft]);
    if (!isDraft || !writtenAt(place)) return null;
    if (refusal.value) return <small class="reason" role="status">{refusal}</small>;
    return <small role="status">{writtenAt(place)!.isSaved ? 'Saved as a draft' : ''}</small>;
}

export type Purpose = 'write' | 'change' | 'add' | 'report';

interface Props {
    area: Area;
    purpose: Purpose;
    /// What is changed, added to or reported; of what people wrote there, perhaps only this.
    item?: Item;
    postId?: string;
}

/// A page on which something is filled in. What it is about may change meanwhile: that stays as the player has it.
export function Form({area, purpose, item, postId}: Props) {
    const {verbs, words, page} = area, place = placeOf(area, item?.id ?? 'new', `${purpose} ${postId ?? ''}`);
    const fields = {write: area.fields, change: area.fields, add: area.parts!, report: ['reason'] as const}[purpose];
    const begun: Fields = purpose === 'change' ? textsOf(item!)
        : {projectId: path.value.split('/')[3 + Number(!!item)] ?? '', when: `${nextEvening()}`};
    const values = {...Object.fromEntries(fields.map(field => [field, begun[field as Field] ?? ''])),
        ...writtenAt(place)?.fields} as Fields;
    const isDraft = !!verbs.save && (purpose === 'write' || purpose === 'change' && !!item!.draft);
    const draft = useDraft(area, place, item?.id, isDraft), form = useRef<HTMLFormElement>(null);
    useLayoutEffect(() => {
        form.current!.closest('.scroller')!.scrollTop = 0;
        form.current!.querySelector<HTMLElement>('input, textarea')!.focus();
    }, []);
    const sendIt = async () => {
        if (!writtenAt(place)) write(place, values);
        if (purpose === 'write') return goInstead(`/${page}/${(await create(area, place)).id}`);
        const {id, revision} = item!;
        // What recommends a game is called as that is.
        const title = purpose === 'add' && !fields.includes('title' as never) && {title: gameOf(values.projectId!).title};
        await send(area, purpose, place, {id, ...purpose === 'change' && {revision}, ...postId && {postId}, ...title});
        if (purpose === 'report') tell('Thank you. Somebody will look at it.');
        if (isDraft) goInstead(`/${page}/${id}`);
        else history.back();
    };
    const discard = async () => {
        const id = item?.draft ? item.id : writtenAt(place)?.id;
        if (isDraft && id) await change(area, 'remove', {id});
        forget(place);
        history.back();
    };
    const leave = () => (writtenAt(place) || item?.draft
        ? confirm('Throw it away?', 'What you wrote here is gone then.', 'Throw away', discard) : history.back());
    const heading = {write: words.write!, change: `Change “${item?.title}”`, add: words.add!, report: 'Report'}[purpose];
    const publish = words.publish ?? 'Publish';
    const word = isDraft ? publish : {write: publish, change: 'Save', add: publish, report: 'Report'}[purpose];
    return (
        <form ref={form} class="page written" onSubmit={event => event.preventDefault()}>
            <header class="page-head"><h1>{heading}</h1></header>
            {fields.map(field => (
                <Input key={field} field={field} label={labels[field]} value={values[field] ?? ''}
                    change={value => write(place, {...values, [field]: value})} />
            ))}
            <footer class="buttons">
                <Button kind="primary" act={sendIt}>{word}</Button>
                <Button kind="quiet" onClick={leave}>{writtenAt(place) || item?.draft ? 'Throw away…' : 'Cancel'}</Button>
                {draft}
            </footer>
        </form>
    );
}
