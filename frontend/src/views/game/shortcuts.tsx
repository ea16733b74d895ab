import {invoke} from '../../core/api';
import {useAnswer} from '../../core/answer';
import type {ShortcutLocation} from '../../core/records';
import {Button} from '../../parts/button';

const places: [ShortcutLocation, string][] = [
    ['desktop', 'Shortcut on the desktop'], ['start-menu', 'Shortcut in the applications menu'],
];

/// Two ticks in a game's menu: from where else it can be started. A shortcut that somebody changed counts as none; a
/// new one then lies beside it.
export function GameShortcuts({gameId}: {gameId: string}) {
    const {answer: statuses, look} = useAnswer(() => invoke('library_shortcut_status', {gameId}), [gameId]);
    const toggle = (location: ShortcutLocation, isThere: boolean) => () =>
        invoke('change_library_shortcut', {gameId, location, action: isThere ? 'remove' : 'create'}).finally(look);
    return statuses.value && (
        <>
            <hr />
            {places.map(([location, text]) => {
                const isThere = statuses.value![location] === 'ready';
                return (
                    <Button key={location} role="checkbox" aria-checked={isThere} icon="check"
                        act={toggle(location, isThere)}>{text}</Button>
                );
            })}
        </>
    );
}
