import type {ComponentType} from 'preact';
import {path} from '../core/route';
import './sheets.css';

export interface Sheet<Props = object> {
    /// What its address adds to the page's own; nothing for the first.
    name: string;
    text: string;
    View: ComponentType<Props>;
    /// How much in it is new to the player.
    news?: () => number;
    /// Whether it has something to show; one without this rule always has.
    shows?: (props: Props) => boolean;
}

interface SheetsProps<Props> {
    /// The page's own address: "/discover" has its charts at "/discover/charts".
    under: string;
    label: string;
    sheets: readonly Sheet<Props>[];
    /// What each sheet is given.
    props: Props;
}

/// The tabs below a page's head, and the sheet that the address names: the first, when that one has nothing to show. A
/// single sheet needs no tabs.
export function Sheets<Props extends object>({under, label, sheets, props}: SheetsProps<Props>) {
    const shown = sheets.filter(({shows}) => shows?.(props) ?? true);
    const [wanted = ''] = path.value.slice(under.length + 1).split('/');
    const chosen = shown.find(({name}) => name === wanted) ?? shown[0];
    return (
        <>
            {shown.length > 1 && (
                <nav class="tabs" aria-label={label}>
                    {shown.map(({name, text, news}) => (
                        <a key={name} href={`#${under}${name && `/${name}`}`}
                            aria-current={name === chosen.name ? 'page' : undefined}>
                            {text}{!!news?.() && <small class="news" aria-label={`${news()} new`}>{news()}</small>}
                        </a>
                    ))}
                </nav>
            )}
            <chosen.View key={chosen.name} {...props} />
        </>
    );
}
