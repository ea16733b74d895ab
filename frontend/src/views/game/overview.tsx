import type {ComponentChildren} from 'preact';
import {useRef} from 'preact/hooks';
import {aboutGames} from '../../community/areas';
import type {PlaySession} from '../../core/records';
import {releases} from '../../core/state';
import {ago, date, duration, joined, noLaterThanNow, size} from '../../core/words';
import {needsOf} from '../../library/catalogue';
import type {Game} from '../../library/games';
import {itemsOf} from '../../library/media';
import {notesOf} from '../../library/release-notes';
import {MarkedText} from '../../parts/marked-text';
import {Gallery, useGallery} from './gallery';
import './overview.css';

function Facts({game}: {game: Game}) {
    const {project, entry, web} = game, release = releases.value[game.id];
    const site = web?.url ?? project?.homepage ?? project?.source;
    const facts: [string, ComponentChildren][] = [
        ['You need', project && needsOf(project) && project.requirements],
        ['Developer', project?.developer],
        ['Website', site && <a href={site}>{new URL(site).host.replace('www.', '')}</a>],
        ['Licence', project?.license],
        ['Community', project && (
            <span class="facts-links">
                {aboutGames.map(({list, words}) => <a key={list} href={`#${list}/${game.id}`}>{words.title}</a>)}
            </span>
        )],
        ['Installed', entry?.managed && joined(', ', entry.versionLabel, entry.updates.hold && 'held')],
        ['Latest release', release && joined(', ', release.tag, date(release.publishedAt))],
        ['Size', !!entry?.installedBytes && size(entry.installedBytes)],
        ['Added', entry && date(noLaterThanNow(entry.addedAt))],
    ];
    return (
        <dl class="facts">
            {facts.map(([name, value]) => value && (
                <div key={name}>
                    <dt>{name}</dt>
                    <dd>{value}</dd>
                </div>
            ))}
        </dl>
    );
}

/// A game that the player stops from here ends with 1.
const endedBadly = (exitCode: number | null) => exitCode !== null && exitCode !== 0 && exitCode !== 1;

/// The last sessions, each as long as its bar.
function Sessions({sessions}: {sessions: PlaySession[]}) {
    const longest = Math.max(...sessions.map(session => session.seconds), 1);
    return sessions.length > 0 && (
        <section>
            <h2>Played</h2>
            <ol class="sessions">
                {sessions.map(({startedAt, seconds, exitCode}) => (
                    <li key={startedAt}>
                        <small>{ago(startedAt)}</small>
                        <i style={{width: `${(seconds / longest) * 100}%`}} />
                        <small title={endedBadly(exitCode) ? `It ended with code ${exitCode}` : undefined}>
                            {duration(seconds)}{endedBadly(exitCode) && ', then a fault'}
                        </small>
                    </li>
                ))}
            </ol>
        </section>
    );
}

/// What is below waits a moment for the gallery, so that it need not move. One that comes later stands below it, for
/// this time.
function Overview({game}: {game: Game}) {
    const {pages, ...rest} = useGallery(game), isLate = useRef(false);
    if (!pages) return null;
    isLate.current ||= !itemsOf(pages).length;
    const gallery = <Gallery pages={pages} {...rest} />;
    return (
        <>
            {!isLate.current && gallery}
            <About game={game} />
            {isLate.current && gallery}
        </>
    );
}

export const GameOverview = ({game}: {game: Game}) => <Overview key={game.id} game={game} />;

function About({game}: {game: Game}) {
    const release = releases.value[game.id], sessions = game.activity?.sessions.slice(0, 8) ?? [];
    const notes = notesOf(game.id, release?.body, !!game.entry);
    return (
        <div class="columns">
            {(notes || sessions.length > 0) && (
                <div>
                    <Sessions sessions={sessions} />
                    {notes && (
                        <section>
                            <h2>What is new in {release.tag}</h2>
                            <MarkedText text={notes} />
                        </section>
                    )}
                </div>
            )}
            <Facts game={game} />
        </div>
    );
}
