import type {ButtonHTMLAttributes, ComponentChildren, TargetedMouseEvent} from 'preact';
import {useSignal} from '@preact/signals';
import {placeOf} from '../core/keyboard';
import {refresh} from '../core/state';
import './double-click';
import {Icon, type IconName} from './icon';
import {attempt} from './refusal';
import './button.css';

type Props = Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'icon' | 'action'> & {
    kind?: 'primary' | 'plain' | 'quiet' | 'danger';
    icon?: IconName;
    /// What it does, told when the pointer rests on it. A button without words tells its label.
    title?: string;
    /// What the button asks of the core. While it runs the button waits; a refusal appears beside it.
    act?: () => Promise<unknown>;
    children?: ComponentChildren;
};

export function Button({kind = 'plain', icon, title, act, children, ...rest}: Props) {
    const isBusy = useSignal(false);
    const press = async (event: TargetedMouseEvent<HTMLButtonElement>) => {
        const button = event.currentTarget, goOn = placeOf(button);
        if (isBusy.value) return;
        isBusy.value = true;
        await attempt(button, async () => {
            await act!();
            await refresh();
            void goOn();
        });
        isBusy.value = false;
    };
    return (
        <button type="button" onClick={act && press} {...rest} aria-busy={isBusy.value}
            data-hint={title ?? (children ? undefined : rest['aria-label'])}
            class={`button ${kind} ${children ? '' : 'only-icon'} ${rest.class ?? ''}`}>
            {icon && <Icon name={icon} />}
            {children && <span>{children}</span>}
        </button>
    );
}
