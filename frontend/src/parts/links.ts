// Links out of the launcher open in the player's browser.
import {invoke} from '../core/api';
import {attempt} from './refusal';

addEventListener('click', event => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[href^="http"]');
    if (!link) return;
    event.preventDefault();
    void attempt(link, () => invoke('plugin:opener|open_url', {url: link.href}));
});
