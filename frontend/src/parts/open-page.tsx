import type {ComponentType} from 'preact';
import {render} from 'preact';
import '../core/keyboard';
import './copy';
import {Dialog} from './dialog';
import './direction';
import './go-round';
import {Hint} from './hint';
import './links';
import {Toasts} from './toasts';

/// Draws the page of a window with buttons, and over it what these may bring: questions, refusals, messages, hints.
export const openPage = (Content: ComponentType) => render(
    <>
        <Content />
        <Dialog />
        <Toasts />
        <Hint />
    </>, document.body);
