import type {TargetedFocusEvent} from 'preact';
import {useSignal} from '@preact/signals';
import {useRef} from 'preact/hooks';
import {Cover} from '../cover/cover';
import {plain, projects, search} from '../library/catalogue';
import {gameOf, type Game} from '../library/games';
import {Button} from '../parts/button';
import './game-field.css';

interface Props {
    label: string;
    /// None, while nothing is chosen.
    gameId: string;
    choose: (gameId: string) => void;
    /// The label stands in the field, for want of room.
    inRow?: boolean;
}

type Row = Pick<Game, 'id' | 'title' | 'category'>;

const Picked = ({game: {id, title, category}, drop}: {game: Row; drop: () => void}) => (
    <div class="picked">
        <Cover id={id} title={title} category={category} />
        <span dir="auto">{title}</span>
        <Button kind="quiet" icon="close" aria-label="Choose another game" onClick={drop} />
    </div>
);

const Found = ({games, pick}: {games: Row[]; pick: (id: string) => void}) => (
    <ul aria-label="Games">
        {games.map(({id, title, category}) => (
            <li key={id}>
                <button type="button" class="button" onClick={() => pick(id)}>
                    <Cover id={id} title={title} category={category} />
                    <span dir="auto">{title}</span>
                </button>
            </li>
        ))}
    </ul>
);

/// A game of the catalogue: the player types a part of its title and picks it below. Whoever goes on without picking has
/// chosen what is typed in full, or the only one that is left.
export function GameField({label, gameId, choose, inRow}: Props) {
    const text = useSignal(''), field = useRef<HTMLDivElement>(null);
    const take = (id: string) => {
        choose(id);
        text.value = '';
    };
    const pick = (id: string) => {
        take(id);
        requestAnimationFrame(() => field.current?.querySelector<HTMLElement>('input, button')?.focus());
    };
    const found = text.value.trim() ? search(projects.value, text.value).slice(0, 6) : [];
    /// The focus is still there when only the window has lost it.
    const left = ({currentTarget, relatedTarget}: TargetedFocusEvent<HTMLDivElement>) => {
        if ([relatedTarget as Node | null, document.activeElement].some(one => currentTarget.contains(one))) return;
        const wanted = found.find(({title}) => plain(title) === plain(text.value)) ?? (found.length === 1 && found[0]);
        if (wanted) take(wanted.id);
    };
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
        <div ref={field} class={`field game-field ${inRow ? 'in-row' : ''}`} onKeyDown={steer} onFocusOut={left}>
            {!inRow && label}
            {gameId ? <Picked game={gameOf(gameId)} drop={() => pick('')} /> : (
                <input type="text" aria-label={label} value={text} spellcheck={false}
                    placeholder={inRow ? label : 'Type a part of its title'}
                    onInput={event => (text.value = event.currentTarget.value)} />
            )}
            {!gameId && !inRow && text.value.trim() && (
                <small role="status" class={found.length ? 'unpicked' : ''}>
                    {found.length ? 'No game is chosen yet.' : 'No game has that in its title.'}
                </small>
            )}
            {found.length > 0 && <Found games={found} pick={pick} />}
        </div>
    );
}
