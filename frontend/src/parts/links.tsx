// Links out of the launcher open in the player's browser.
import type {ComponentChildren} from 'preact';
import {invoke} from '../core/api';
import {attempt} from './refusal';

addEventListener('click', event => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[href^="http"]');
    if (!link) return;
    event.preventDefault();
    void attempt(link, () => invoke('plugin:opener|open_url', {url: link.href}));
});

/// Above a game no browser opens: there it is text, and no step for the keyboard.
export const Outward = ({to, children}: {to: string; children: ComponentChildren}) =>
    (window.__tolvu?.window === 'game-overlay' ? <>{children}</> : <a href={to}>{children}</a>);
