import type {ComponentChildren, InputHTMLAttributes, TargetedEvent, TargetedKeyboardEvent} from 'preact';
import {useSignal, type Signal} from '@preact/signals';
import {useId} from 'preact/hooks';
import {joined} from '../core/words';
import {Icon, type IconName} from './icon';
import {MenuList} from './menu';
import {attempt} from './refusal';
import './controls.css';

/// What a control shows: the player's choice until that holds or is refused, however often the page is drawn meanwhile.
/// It is saved at once, and a refusal appears beside the control.
function useChoice<Value>(value: Value, change: (value: Value) => unknown) {
    const chosen = useSignal<Value | null>(null);
    const choose = (to: Value | null) => void (chosen.value = to);
    const save = async (control: HTMLElement, to: Value) => {
        choose(to);
        await attempt(control, () => change(to));
        if (chosen.peek() === to) chosen.value = null;
    };
    return {shown: chosen.value ?? value, choose, save};
}

interface RowProps {
    label: ComponentChildren;
    hint?: ComponentChildren;
    children?: ComponentChildren;
}

function RowContent({id, label, hint, children}: RowProps & {id?: string}) {
    return (
        <>
            <span id={id}>
                {label}
                {hint && <small>{hint}</small>}
            </span>
            {children}
        </>
    );
}

/// One setting: its name and what it means on the left, its control on the right.
export const Setting = (row: RowProps) => <label class="setting"><RowContent {...row} /></label>;

/// The same for buttons, which a click on their label must not press.
export function Row(row: RowProps) {
    const id = useId();
    return <div class="setting" role="group" aria-labelledby={id}><RowContent id={id} {...row} /></div>;
}

interface SwitchProps {
    isOn: boolean;
    change: (isOn: boolean) => unknown;
    label?: string;
}

function useFlip({isOn, change}: SwitchProps) {
    const {shown, save} = useChoice(isOn, change);
    return {
        checked: shown,
        onChange: ({currentTarget: control}: TargetedEvent<HTMLInputElement>) => save(control, control.checked),
    };
}

export const Switch = (one: SwitchProps) =>
    <input type="checkbox" role="switch" class="switch" aria-label={one.label} {...useFlip(one)} />;

/// A box to tick, with what it stands for beside it.
export function Tick({children, isFixed, ...one}: SwitchProps & {isFixed?: boolean; children: ComponentChildren}) {
    return (
        <label class="tick">
            <input type="checkbox" disabled={isFixed} {...useFlip(one)} />
            <span>{children}</span>
        </label>
    );
}

interface SliderProps extends Pick<InputHTMLAttributes<HTMLInputElement>, 'min' | 'max' | 'aria-label'> {
    value: number;
    /// Called when the player lets go.
    change: (value: number) => Promise<unknown>;
    /// Called on the way there.
    pass?: (value: number) => void;
}

export function Slider({value, change, pass, ...input}: SliderProps) {
    const {shown, choose, save} = useChoice(value, change);
    const move = ({currentTarget: {valueAsNumber: to}}: TargetedEvent<HTMLInputElement>) => {
        choose(to === value ? null : to);                     // let go of there, it sends no change
        pass?.(to);
    };
    return (
        <input type="range" {...input} value={shown} onInput={move}
            onChange={({currentTarget: slider}) => save(slider, slider.valueAsNumber)} />
    );
}

interface PercentageProps {
    label: string;
    hint?: string;
    value: number;
    least?: number;
    change: (value: number) => Promise<unknown>;
}

/// A setting in per cent.
export const Percentage = ({label, value, hint = `${value} %`, least = 0, change}: PercentageProps) => (
    <Setting label={label} hint={hint}>
        <Slider aria-label={label} min={least} max={100} value={value} change={change} />
    </Setting>
);

interface SelectProps<Value extends string> {
    value: Value;
    options: readonly (readonly [Value, string])[];
    change: (value: Value) => unknown;
    label?: string;
}

/// Shows the choice that holds, and the others when it is pressed. While none holds, its label invites to make one.
export function Select<Value extends string>({value, options, change, label}: SelectProps<Value>) {
    const id = useId(), chosen = options.find(([option]) => option === value)?.[1], shown = chosen ?? `${label}…`;
    const longest = Math.max(shown.length, ...options.map(([, text]) => text.length));
    const openByKey = (event: TargetedKeyboardEvent<HTMLButtonElement>) => {
        if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
        event.preventDefault();
        event.currentTarget.click();
    };
    return (
        <>
            <button type="button" class="select" dir="auto" popovertarget={id} aria-haspopup="listbox"
                onKeyDown={openByKey} aria-label={label && joined(': ', label, chosen)} data-hint={label}
                style={{'--longest': `${longest}`}}>
                {shown}
            </button>
            <MenuList id={id} label={label ?? ''} role="listbox">
                {() => options.map(([option, text]) => (
                    <button key={option} type="button" class="button" role="option" aria-selected={option === value}
                        aria-label={text} onClick={event => attempt(event.currentTarget, () => change(option))}>
                        {text}
                    </button>
                ))}
            </MenuList>
        </>
    );
}

interface ChoiceProps<Value extends string> {
    value: Value;
    options: readonly (readonly [Value, string, IconName?])[];
    change: (value: Value) => unknown;
    label: string;
}

/// A few choices side by side, of which one holds.
export function Choice<Value extends string>({value, options, change, label}: ChoiceProps<Value>) {
    return (
        <div class="choice" role="group" aria-label={label}>
            {options.map(([option, text, icon]) => (
                <button key={option} type="button" aria-pressed={option === value} data-hint={icon && text}
                    aria-label={icon && text}
                    onClick={event => attempt(event.currentTarget, () => change(option))}>
                    {icon ? <Icon name={icon} /> : text}
                </button>
            ))}
        </div>
    );
}

type FieldProps = {label: string; text: Signal<string>}
    & Pick<InputHTMLAttributes<HTMLInputElement>, 'autofocus' | 'maxLength' | 'placeholder' | 'spellcheck'>;

/// What a dialog asks for in words.
export const Field = ({label, text, ...input}: FieldProps) => (
    <label class="field">
        {label}
        <input type="text" value={text} onInput={event => (text.value = event.currentTarget.value)} {...input} />
    </label>
);

/// How far something is; without a share it only shows that it goes on.
export function Progress({share, label}: {share?: number; label: string}) {
    return (
        <div class={`progress ${share === undefined ? 'unknown' : ''}`} role="progressbar" aria-label={label}
            aria-valuenow={share === undefined ? undefined : Math.round(share * 100)}>
            <div style={{transform: `scaleX(${share ?? 1})`}} />
        </div>
    );
}

export function Empty({title, children}: {title: string; children?: ComponentChildren}) {
    return (
        <div class="empty">
            <h2>{title}</h2>
            {children}
        </div>
    );
}
