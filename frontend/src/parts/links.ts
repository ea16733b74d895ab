// Links out of the launcher open in the player's browser.
import {invoke} from '../core/api';
import {attempt} from './refusal';

// Covers and rows are no links of a web page that a hand may carry off while it clicks. Lists that are put in order by
// dragging their rows go on, without an address that a text field would take.
addEventListener('dragstart', event => {
    const one = event.target instanceof Element && event.target.closest('a, img');
    if (!one) return;
    if (one.closest('[draggable=true]')) event.dataTransfer!.clearData();
    else event.preventDefault();
});

addEventListener('click', event => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[href^="http"]');
    if (!link) return;
    event.preventDefault();
    void attempt(link, () => invoke('plugin:opener|open_url', {url: link.href}));
});
