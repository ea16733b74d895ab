import {useEffect, useRef} from 'preact/hooks';
import {go, place} from '../core/route';
import {queries} from '../library/catalogue';
import {library} from '../library/games';
import {Button} from '../parts/button';
import {Icon} from '../parts/icon';

/// Searches the library on its page, when there is one, and else the catalogue.
export function Search() {
    const field = useRef<HTMLInputElement>(null);
    useEffect(() => {
        const reach = (event: KeyboardEvent) => {
            const isTyping = (event.target as Element).matches?.('input, textarea, select');
            if (event.key === '/' && !isTyping || (event.ctrlKey && 'kf'.includes(event.key.toLowerCase()))) {
                event.preventDefault();
                field.current!.select();
            }
        };
        addEventListener('keydown', reach);
        return () => removeEventListener('keydown', reach);
    }, []);

    const isLibrary = place.value === '' && library.value.length > 0;
    const hasList = isLibrary || place.value === 'catalogue';
    const query = isLibrary ? queries.library : queries.catalogue;
    const text = hasList ? query.value : '';
    const where = isLibrary ? 'Search your library' : 'Search the catalogue';
    const look = (text: string) => {
        query.value = text;
        if (text && !hasList) go('/catalogue');
        document.querySelector('.scroller')?.scrollTo(0, 0);
    };
    const clear = () => {
        look('');
        field.current!.focus();
    };
    const press = (event: KeyboardEvent) => {
        if (event.key === 'Escape') {
            if (text) look('');
            else field.current!.blur();
        }
        if (event.key !== 'ArrowDown' && event.key !== 'Enter') return;
        event.preventDefault();
        document.querySelector<HTMLElement>('.window a')?.focus();
    };
    return (
        <label class="search">
            <Icon name="search" />
            <input ref={field} type="text" placeholder={where} value={text} spellcheck={false} aria-label={where}
                onInput={event => look(event.currentTarget.value)} onKeyDown={press} />
            {text ? (
                <Button kind="quiet" icon="close" aria-label="Clear the search" tabIndex={-1} onClick={clear} />
            ) : <kbd>/</kbd>}
        </label>
    );
}
