import {useEffect, useRef} from 'preact/hooks';
import {latinKey} from '../core/keyboard';
import {Button} from './button';
import {Icon} from './icon';
import './search-field.css';

interface Props {
    label: string;
    text: string;
    look: (text: string) => void;
    /// Goes on in what was found, by the arrow key or Enter.
    enter: (key: string) => void;
}

/// Reached by Ctrl+F from everywhere in its window, and by "/" wherever no text is written. Escape clears it, and then
/// leaves it.
export function SearchField({label, text, look, enter}: Props) {
    const field = useRef<HTMLInputElement>(null);
    useEffect(() => {
        const reach = (event: KeyboardEvent) => {
            const isText = (event.target as Element).matches?.('textarea, input:not([type=checkbox], [type=radio])');
            if (event.key === '/' && !isText || (event.ctrlKey && 'kf'.includes(latinKey(event).toLowerCase()))) {
                event.preventDefault();
                field.current!.select();
            }
        };
        addEventListener('keydown', reach);
        return () => removeEventListener('keydown', reach);
    }, []);

    const clear = () => {
        look('');
        field.current!.focus();
    };
    const press = (event: KeyboardEvent) => {
        if (event.key === 'Escape' && !text) return field.current!.blur();
        if (!['Escape', 'ArrowDown', 'Enter'].includes(event.key)) return;
        event.preventDefault();
        if (event.key === 'Escape') look('');
        else enter(event.key);
    };
    return (
        <label class="search">
            <Icon name="search" />
            <input ref={field} type="text" placeholder={label} value={text} spellcheck={false} aria-label={label}
                onInput={event => look(event.currentTarget.value)} onKeyDown={press} />
            {text ? (
                <Button kind="quiet" icon="close" aria-label="Clear the search" tabIndex={-1} onClick={clear} />
            ) : <kbd>/</kbd>}
        </label>
    );
}
