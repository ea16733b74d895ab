import {count} from '../core/words';
import {gameOf} from './games';

const named = 3;

/// Why releases could not be looked up: what befell several games is said once. The core puts each game's name or
/// identifier before the reason.
export function unchecked(errors: string[]): string[] {
    const gamesOf = new Map<string, Set<string>>();
    for (const error of errors) {
        const [, game, reason = error] = /^(.+?): (.+)$/s.exec(error) ?? [];
        const games = gamesOf.get(reason) ?? new Set();
        gamesOf.set(reason, game ? games.add(gameOf(game).title) : games);
    }
    return [...gamesOf].map(([reason, games]) => {
        const names = [...games].slice(0, named).join(', '), others = games.size - named;
        return !names ? reason : `${names}${others > 0 ? ` and ${count(others, 'other')}` : ''}: ${reason}`;
    });
}
