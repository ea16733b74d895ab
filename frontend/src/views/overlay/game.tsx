import {signal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {invoke} from '../../core/api';
import {keepLatest, withReason} from '../../core/latest';
import type {OverlayOverview} from '../../core/records';
import {watch} from '../../core/watch';
import {Emblem} from '../../cover/emblem';
import {notesOf} from '../../library/release-notes';
import {Button} from '../../parts/button';
import {Empty, Progress} from '../../parts/controls';
import {MarkedText} from '../../parts/marked-text';
import './game.css';

const overview = signal<OverlayOverview>({});
const refusal = signal('');

const look = withReason(refusal, keepLatest(overview, () => invoke('overlay_overview')));

type Achievement = NonNullable<OverlayOverview['achievements']>[number];

function OneAchievement({game, one}: {game: string; one: Achievement}) {
    const {id, title, description, spoiler, unlocked, saveProgress} = one, isSecret = spoiler && !unlocked;
    const {current, target} = saveProgress ?? {current: 0, target: 1};
    return (
        <li>
            <Emblem game={game} name={id} share={unlocked ? undefined : current / target} />
            <span>
                <strong>{isSecret ? 'A secret' : title}</strong>
                <small>{isSecret ? 'You will know when you have reached it.' : description}</small>
            </span>
            {saveProgress && !unlocked && !isSecret && <small>{current} of {target}</small>}
        </li>
    );
}

function Achievements({game, all, message}: {game: string; all: Achievement[]; message?: string | null}) {
    const reached = all.filter(({unlocked}) => unlocked).length;
    const toCome = [...all].sort((a, b) => Number(a.unlocked) - Number(b.unlocked));
    return (
        <section>
            <h2>{reached} of {all.length} achievements</h2>
            <Progress share={reached / all.length} label="Achievements" />
            <ul>{toCome.map(one => <OneAchievement key={one.id} game={game} one={one} />)}</ul>
            {message && <small>{message}</small>}
        </section>
    );
}

type Panel = NonNullable<OverlayOverview['pluginPanels']>[number];

function GamePanel({title, body, conversationHandle: handle, write}: Panel & {write: (to: string) => void}) {
    return (
        <section>
            <h2>{title}</h2>
            <p class="soft">{body}</p>
            {handle && <Button icon="chat" onClick={() => write(handle)}>Write to @{handle}</Button>}
        </section>
    );
}

/// There may be nothing in it that takes the focus, and so the keys.
function useScrollingKeys() {
    const page = useRef<HTMLDivElement>(null);
    useEffect(() => {
        const scroll = ({key, target}: KeyboardEvent) => {
            const room = page.current, by = {PageDown: .9, PageUp: -.9}[key];
            if (by && room && !room.contains(target as Node)) room.scrollTop += by * room.clientHeight;
        };
        addEventListener('keydown', scroll);
        return () => removeEventListener('keydown', scroll);
    }, []);
    return page;
}

/// What the game tells, how far the player is in it, and what is new.
export function OverlayGame({write}: {write: (to: string) => void}) {
    const page = useScrollingKeys();
    useEffect(() => watch(5, look), []);
    const {preview, ended, title = '', achievements = [], progressMessage, release, pluginPanels = []} = overview.value;
    const notes = notesOf(overview.value.gameId ?? '', release?.body);
    if (refusal.value) return <Empty title={refusal.value} />;
    if (preview) return <Empty title="This opens over your game"><p>There it tells how far you are in it.</p></Empty>;
    if (ended) return <Empty title="The game has ended" />;
    if (title && !achievements.length && !notes && !pluginPanels.length)
        return <Empty title="No achievements or news here"><p>Your captures, friends and notes are above.</p></Empty>;
    return (
        <div ref={page} class="above-game">
            {pluginPanels.map((panel, at) => <GamePanel key={at} {...panel} write={write} />)}
            {achievements.length > 0 && <Achievements game={title} all={achievements} message={progressMessage} />}
            {release && notes && (
                <section>
                    <h2>{release.name || release.tag}</h2>
                    <MarkedText text={notes} />
                </section>
            )}
        </div>
    );
}
