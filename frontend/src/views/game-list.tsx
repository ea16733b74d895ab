import {computed} from '@preact/signals';
import type {Settings} from '../core/records';
import {saveSettings, settings} from '../core/state';
import {GameCard, GameRow} from '../game-parts/game-card';
import type {Game} from '../library/games';
import {Choice, Select} from '../parts/controls';
import {Window} from '../parts/window';

const views = [['grid', 'Covers', 'grid'], ['list', 'List', 'list']] as const;

export function ViewChoice() {
    return (
        <Choice label="View" value={settings.value?.view ?? 'grid'} options={views}
            change={view => saveSettings({view})} />
    );
}

const orderNames: [Settings['sort'], string][] = [
    ['title', 'By title'], ['recent', 'Last played'], ['added', 'Last added'], ['playtime', 'Most played'],
];

/// Of the player's own games, on all pages that list them.
export const OrderChoice = () => (
    <Select label="Order" value={settings.value!.sort} options={orderNames} change={sort => saveSettings({sort})} />
);

interface Props<Item> {
    items: readonly Item[];
    /// Called only for what shows.
    read: (item: Item) => Game;
    label: string;
    /// They are the player's own games.
    isOwn?: boolean;
    /// What they open in the browser leaves no trace.
    isPrivate?: boolean;
}

const isCompact = computed(() => settings.value?.density === 'compact');

/// Covers side by side; with `most`, only so many rows of them.
export function Covers<Item>({read, isOwn, isPrivate, ...list}: Props<Item> & {most?: number}) {
    return (
        <Window {...list} least={isCompact.value ? 104 : 140} gap={isCompact.value ? 16 : 20}
            heightOf={width => (width * 4) / 3 + 50}
            draw={item => <GameCard game={read(item)} isOwn={isOwn} isPrivate={isPrivate} />} />
    );
}

/// Games as covers or as rows, as the player likes them.
export function GameList<Item>(props: Props<Item>) {
    const {read, isOwn, ...list} = props;
    return settings.value?.view !== 'list' ? <Covers {...props} /> : (
        <Window {...list} least={0} gap={2} heightOf={() => (isCompact.value ? 36 : 52)}
            draw={item => <GameRow game={read(item)} isOwn={isOwn} />} />
    );
}
