import {go, place} from '../core/route';
import {queries} from '../library/catalogue';
import {library} from '../library/games';
import {SearchField} from '../parts/search-field';

/// Searches the library on its page, when there is one, and else the catalogue.
export function Search() {
    const isLibrary = place.value === '' && library.value.length > 0;
    const hasList = isLibrary || place.value === 'catalogue';
    const query = isLibrary ? queries.library : queries.catalogue;
    const look = (text: string) => {
        query.value = text;
        if (text && !hasList) go('/catalogue');
        document.querySelector('.scroller')?.scrollTo(0, 0);
    };
    return (
        <SearchField label={isLibrary ? 'Search your library' : 'Search the catalogue'}
            text={hasList ? query.value : ''} look={look}
            enter={() => document.querySelector<HTMLElement>('.window a')?.focus()} />
    );
}
