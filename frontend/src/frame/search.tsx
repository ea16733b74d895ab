import type {Area} from '../community/areas';
import {areaShown, searched} from '../community/known';
import {go, path, place, place2} from '../core/route';
import {queries} from '../library/catalogue';
import {library} from '../library/games';
import {SearchField} from '../parts/search-field';
import {searchCatalogue} from '../views/catalogue';

/// The library's pages, and those of its games.
const isOfTheLibrary = () => ['', 'collections', 'collection'].includes(place.value)
    || place.value === 'game' && library.value.some(({id}) => id === place2.value);

const toTop = () => document.querySelector('.scroller')?.scrollTo(0, 0);

function SearchCommunity({area}: {area: Area}) {
    const look = (text: string) => {
        searched.value = {...searched.value, [path.value]: text};
        toTop();
    };
    return (
        <SearchField label={`Search ${area.words.title.toLowerCase()}`} text={searched.value[path.value] ?? ''}
            look={look} enter={() => document.querySelector<HTMLElement>('.window a')?.focus()} />
    );
}

/// Searches the library on its pages, when there is one, mods on theirs, and else the catalogue.
function SearchGames() {
    const isLibrary = isOfTheLibrary() && library.value.length > 0;
    const hasList = isLibrary ? !place.value : place.value === 'catalogue';
    const isMods = place.value === 'catalogue' && place2.value === 'mods';
    const [query, label] = isLibrary ? [queries.library, 'Search your library'] as const
        : isMods ? [queries.mods, 'Search mods'] as const : [queries.catalogue, 'Search the catalogue'] as const;
    const look = (text: string) => {
        if (hasList || isLibrary) query.value = text;
        else searchCatalogue(text);
        if (isLibrary) go('/');
        toTop();
    };
    const enter = (key: string) => {
        const first = document.querySelector<HTMLElement>('.window a, .community-mods button');
        if (first) first.focus();
        else if (key === 'Enter' && isLibrary && hasList && query.value.trim()) searchCatalogue(query.value);
    };
    return <SearchField label={label} text={hasList ? query.value : ''} look={look} enter={enter} />;
}

/// What the page that shows can be searched for.
export const Search = () =>
    (areaShown.value?.canSearch ? <SearchCommunity area={areaShown.value} /> : <SearchGames />);
