import {saveSettings, settings} from '../core/state';
import type {Game} from '../library/games';
import {Choice} from '../parts/controls';
import {GameCard, GameRow} from '../parts/game-card';
import {Window} from '../parts/window';

const views = [['grid', 'Covers', 'grid'], ['list', 'List', 'list']] as const;

export function ViewChoice() {
    return (
        <Choice label="View" value={settings.value?.view ?? 'grid'} options={views}
            change={view => saveSettings({view})} />
    );
}

interface Props<Item> {
    items: readonly Item[];
    /// Called only for what shows.
    read: (item: Item) => Game;
    label: string;
}

/// Games as covers or as rows, as the player likes them.
export function GameList<Item>({items, read, label}: Props<Item>) {
    const isCompact = settings.value?.density === 'compact';
    const shared = {items, label};
    return settings.value?.view === 'list' ? (
        <Window {...shared} least={0} gap={2} heightOf={() => (isCompact ? 36 : 52)}
            draw={item => <GameRow game={read(item)} />} />
    ) : (
        <Window {...shared} least={isCompact ? 104 : 140} gap={isCompact ? 16 : 20}
            heightOf={width => (width * 4) / 3 + 50} draw={item => <GameCard game={read(item)} />} />
    );
}
