// What is copied from a page can be used elsewhere: a path leads nowhere with the signs by which it is shown.
import {withRealPaths} from '../core/words';

addEventListener('copy', event => {
    const shown = String(getSelection()), real = withRealPaths(shown);
    if (real === shown) return;                               // the view copies it, with its looks
    event.preventDefault();
    event.clipboardData!.setData('text/plain', real);
});
