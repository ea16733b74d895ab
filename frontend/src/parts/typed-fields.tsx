// Fields that are saved when the player leaves them.
import type {InputHTMLAttributes, TargetedEvent, TargetedKeyboardEvent} from 'preact';
import {useSignal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {page} from '../core/route';
import {player} from '../core/state';
import {timeOfDay} from '../core/words';
import {attempt} from './refusal';
import {saveChange, saveTyped, type, typed} from './typed';
import './typed-fields.css';

interface TypedProps {
    label: string;
    /// What holds. A refresh may change it at any time, but nothing that is typed.
    value: string;
    /// Called when the player leaves the field or presses Enter, and only with something new.
    change: (text: string) => unknown;
    /// A value with a form of its own: what is none gives way to what holds, and half of one is not saved.
    isExact?: boolean;
}

/// For each field that is saved when it is left. Until then it shows what is typed, whatever the page learns meanwhile.
function useTyped({label, value, change, isExact}: TypedProps) {
    const from = useRef(page.peek()).current, by = useRef(player.peek()).current;
    const place = `${by} ${from} ${label}`, mine = typed.value[place];
    const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null);
    const pause = useRef<ReturnType<typeof setTimeout>>(undefined);
    const now = useRef({value, change});
    now.current = {value, change};
    const write = async (text: string) => saveChange(place, text, now.current.value, now.current.change);
    const keep = () => {
        clearTimeout(pause.current);
        if (typed.peek()[place]) void attempt(field.current!, () => saveTyped(place), from);
    };
    /// The launcher may end before the player leaves the field. What is refused half typed is told when he does.
    const rest = (text: string) => void write(text).catch(() => {});
    useLayoutEffect(() => keep, []);                           // going back removes the field without a word
    const shared = {
        ref: field, value: mine?.text ?? value, 'aria-label': label, onBlur: keep,
        onKeyDown: ({key, currentTarget}: TargetedKeyboardEvent<HTMLInputElement | HTMLTextAreaElement>) =>
            void (key === 'Enter' && currentTarget.localName === 'input' && keep()),
        onInput: ({currentTarget: {value: text}}: TargetedEvent<HTMLInputElement | HTMLTextAreaElement>) => {
            type(place, {by, text, save: write, isExact});
            clearTimeout(pause.current);
            if (!isExact) pause.current = setTimeout(rest, 1000, text);
        },
    };
    return {shared, isRefused: mine?.isRefused};
}

type ExactProps = Omit<TypedProps, 'isExact'>
    & Pick<InputHTMLAttributes<HTMLInputElement>, 'class' | 'maxLength' | 'onClick'>;

export const Exact = ({label, value, change, ...input}: ExactProps) =>
    <input type="text" {...input} {...useTyped({label, value, change, isExact: true}).shared} />;

interface TimeProps {
    value: number;
    change: (minutes: number) => Promise<unknown>;
    label: string;
}

/// The same as players type them: "5:30", "0530", "530" and "5".
function minutesOf(text: string): number {
    const [, hours, minutes = 0] = /^(\d\d??)[:. ]?(\d\d)?$/.exec(text.trim()) ?? [];
    if (!(Number(hours) < 24 && Number(minutes) < 60)) throw new Error('Type a time like 22:30.');
    return Number(hours) * 60 + Number(minutes);
}

/// Not the web view's own time field: typing in that one does not go on from the hour to the minutes.
export const Time = ({value, change, label}: TimeProps) => (
    <Exact class="time" label={label} value={timeOfDay(value)} change={text => change(minutesOf(text))} maxLength={5}
        onClick={event => event.currentTarget.select()} />
);

interface TextProps extends Omit<TypedProps, 'isExact'> {
    /// Called when the player stops typing, too.
    change: (value: string) => Promise<unknown>;
    placeholder?: string;
    limit?: number;
    isLong?: boolean;
}

export function Text({change, placeholder, limit, isLong, ...one}: TextProps) {
    const isSaved = useSignal(false);
    const {shared, isRefused} = useTyped({...one, change: async text => {
        await change(text);
        isSaved.value = true;
        setTimeout(() => (isSaved.value = false), 1500);
    }});
    const input = {...shared, placeholder, maxLength: limit};
    return (
        <span class={`text ${isRefused ? 'unsaved' : isSaved.value ? 'saved' : ''}`}>
            {isLong ? <textarea rows={6} {...input} /> : <input type="text" {...input} />}
        </span>
    );
}
