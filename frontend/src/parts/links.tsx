// Links out of the launcher open in the player's browser.
import {createContext, type ComponentChildren} from 'preact';
import {useContext} from 'preact/hooks';
import {invoke} from '../core/api';
import {attempt} from './refusal';

addEventListener('click', event => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[href^="http"]');
    if (!link) return;
    event.preventDefault();
    void attempt(link, () => invoke('plugin:opener|open_url', {url: link.href}));
});

const isText = createContext(false);
/// For texts that are shown without anybody vouching for them: they lead nowhere.
export const WithoutLinks = ({children}: {children: ComponentChildren}) =>
    <isText.Provider value={true}>{children}</isText.Provider>;

/// Above a game no browser opens: there, too, it is text, and no step for the keyboard. An address that is turned round
/// seems to lead elsewhere.
export function Outward({to, children: text}: {to: string; children: string}) {
    const dir = to.endsWith(text) ? 'ltr' : undefined;
    return useContext(isText) || window.__tolvu?.window === 'game-overlay' ? <span dir={dir}>{text}</span>
        : <a href={to} dir={dir}>{text}</a>;
}
