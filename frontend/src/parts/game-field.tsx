import {useSignal} from '@preact/signals';
import {useRef} from 'preact/hooks';
import {projects, search} from '../library/catalogue';
import {gameOf} from '../library/games';
import {Button} from './button';
import {Cover} from '../cover/cover';
import './game-field.css';

interface Props {
    label: string;
    /// None, while nothing is chosen.
    gameId: string;
    choose: (gameId: string) => void;
}

/// A game of the catalogue: the player types a part of its title and picks it below.
export function GameField({label, gameId, choose}: Props) {
    const text = useSignal(''), field = useRef<HTMLDivElement>(null);
    const pick = (id: string) => {
        choose(id);
        text.value = '';
        requestAnimationFrame(() => field.current?.querySelector<HTMLElement>('input, button')?.focus());
    };
    const found = text.value.trim() ? search(projects.value, text.value).slice(0, 6) : [];
    const steer = (event: KeyboardEvent) => {
        const rows = [...field.current!.querySelectorAll<HTMLElement>('input, li button')];
        const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0;
        if (event.key === 'Escape') text.value = '';
        if (event.key === 'Enter' && event.target instanceof HTMLInputElement && found.length) pick(found[0].id);
        else if (step) rows.at((rows.indexOf(event.target as HTMLElement) + step) % rows.length)?.focus();
        else return;
        event.preventDefault();
    };
    return (
        <div ref={field} class="field game-field" onKeyDown={steer}>
            {label}
            {gameId ? (
                <div class="picked">
                    <Cover id={gameId} title={gameOf(gameId).title} category={gameOf(gameId).category} />
                    <span>{gameOf(gameId).title}</span>
                    <Button kind="quiet" icon="close" aria-label="Choose another game" onClick={() => pick('')} />
                </div>
            ) : (
                <input type="text" aria-label={label} value={text} placeholder="Type a part of its title"
                    spellcheck={false} onInput={event => (text.value = event.currentTarget.value)} />
            )}
            {found.length > 0 && (
                <ul aria-label="Games">
                    {found.map(({id, title, category}) => (
                        <li key={id}>
                            <button type="button" class="button" onClick={() => pick(id)}>
                                <Cover id={id} title={title} category={category} />
                                <span>{title}</span>
                            </button>
                        </li>
                    ))}
                </ul>
            )}
        </div>
    );
}
