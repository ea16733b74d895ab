// Links out of the launcher open in the player's browser.
import {say} from '../parts/refusal';
import {invoke} from './api';

addEventListener('click', event => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[href^="http"]');
    if (!link) return;
    event.preventDefault();
    invoke('plugin:opener|open_url', {url: link.href}).catch(refusal => say(link, refusal.message));
});
