import {invoke} from '../../core/api';
import type {WebGame} from '../../core/records';
import {checkRelease, choose, isOffline, releases, saveSettings, settings} from '../../core/state';
import {step} from '../../library/discovery';
import {backUp, isInUse} from '../../library/game-work';
import {gameOf, type Game} from '../../library/games';
import {installable, isOlder, newerRelease, updateFor} from '../../library/jobs';
import {importProgram, playInBrowser} from '../../library/play';
import {Button} from '../../parts/button';
import {confirm} from '../../parts/dialog';
import {Menu} from '../../parts/menu';
import {pointed, type Pointed} from '../../parts/pointed';
import {tell} from '../../parts/toast';
import {connectTool} from '../connect-tool';
import {pinWebGame, unpin} from '../web-game-form';
import {chooseCollections} from './collections';
import {leave} from './files';
import {GameShortcuts} from './shortcuts';

export const openProject = ({id}: Game, page?: {setupGuide?: boolean; browserEdition?: boolean}) =>
    () => invoke('open_project', {gameId: id, ...page});

async function lookForRelease({id, entry}: Game) {
    const release = await checkRelease(id);
    if (entry?.releaseId === release.releaseId && !updateFor(entry, release))
        return tell(`You have ${release.tag}, the newest that can be installed from here.`);
    if (entry && isOlder(release, entry))
        return tell(`You have ${entry.packageVersion}. The release that is offered now, ${release.tag}, is older.`);
    if (release.newerTag) return tell(`${release.tag} can be installed.${newerRelease(release)}`);
    tell(`The newest release is ${release.tag}.${installable(release).length ? ''
        : ' It holds nothing that can be installed from here.'}`);
}

/// Asks before the player's own copy takes the place of the one that the launcher installed.
const replaceCopy = ({id, title}: Game) => confirm(`Use another copy of ${title}?`,
    'The one that was installed from here leaves the library, with its updates, mods and earlier versions. '
        + 'Its saves stay, and come back when you remove your own copy and install the game again.',
    'Choose the copy…', () => importProgram(id));

interface Props {
    game: Game;
}

const isMissing = ({entry, web}: Game) => !entry && !web;

type Choice = 'favorite' | 'wishlist' | 'pinned' | 'hidden' | 'followed' | 'librarySaved';
const toggle = ({id, choices}: Game, name: Choice) => () => choose(id, {[name]: !choices[name]});

/// What is chosen most has buttons beside the menu. Where only that shows, its first rows do the same.
function Marks({game, areRows}: Props & {areRows: boolean}) {
    const {favorite, wishlist} = game.choices;
    const marks = [
        ['favorite', 'star', 'Favourite', favorite ? 'No longer a favourite' : 'Make it a favourite'],
        ['wishlist', 'wishlist', 'Wishlist', wishlist ? 'Take off the wishlist' : 'Put on the wishlist'],
    ] as const;
    const shown = marks.filter(([name]) => name === 'favorite' || isMissing(game));
    return shown.map(([name, icon, label, text]) => (areRows
        ? <Button key={name} act={toggle(game, name)}>{text}</Button>
        : <Button key={name} icon={icon} aria-pressed={game.choices[name]} act={toggle(game, name)}
            aria-label={label} title={text} />));
}

/// A shelf of pinned games comes with the first one.
async function pin(game: Game) {
    await toggle(game, 'pinned')();
    const {homeShelves} = settings.value!;
    if (!game.choices.pinned && !homeShelves.includes('pinned'))
        await saveSettings({homeShelves: ['pinned', ...homeShelves]});
}

/// Where it stands in the library and in Discover.
function InLibrary({game}: Props) {
    const {id, entry, project, choices} = game;
    return (
        <>
            <Button onClick={() => chooseCollections(game)}>Collections…</Button>
            {entry && <Button act={() => invoke('open_folder', {gameId: id})}>Browse files</Button>}
            <Button act={() => pin(game)}>{choices.pinned ? 'Unpin' : 'Pin to the library’s top'}</Button>
            {(project || choices.followed) && (
                <Button act={toggle(game, 'followed')}>
                    {choices.followed ? 'Stop following its releases' : 'Follow its releases'}
                </Button>
            )}
            {choices.ignored && <Button act={() => step('restore', id)}>Suggest it again in Discover</Button>}
            {isMissing(game) && (
                <Button act={toggle(game, 'librarySaved')}>
                    {choices.librarySaved ? 'Take out of the library' : 'Keep in the library'}
                </Button>
            )}
            <Button act={toggle(game, 'hidden')}>
                {choices.hidden ? 'Show in the library' : 'Hide in the library'}
            </Button>
        </>
    );
}

function OnTheWeb({game}: Props) {
    const {guide, browser} = game.project!;
    return (
        <>
            <hr />
            <Button act={() => lookForRelease(game)} disabled={isOffline.value}>Look for a new release</Button>
            <Button act={openProject(game)}>Open its website</Button>
            {guide && <Button act={openProject(game, {setupGuide: true})}>Open the setup guide</Button>}
            {browser && <Button act={openProject(game, {browserEdition: true})}>Open it in your own browser</Button>}
        </>
    );
}

function OwnCopy({game}: Props) {
    const {id, entry, project} = game, [file] = installable(releases.value[id]);
    // What a setup program makes joins it in the library.
    const isInstalled = entry?.managed && project!.mode !== 'setup';
    return (
        <>
            <hr />
            <Button act={async () => (isInstalled ? replaceCopy(game) : importProgram(id))} disabled={isInUse(id)}>
                {isMissing(game) ? 'Add your own copy…' : 'Use another copy…'}
            </Button>
            {isMissing(game) && file && (
                <Button act={() => invoke('queue_adopt_game', {gameId: id, assetId: file.id})}>
                    Take over an installed copy…
                </Button>
            )}
        </>
    );
}

const PinnedPage = ({web}: {web: WebGame}) => (
    <>
        <hr />
        <Button onClick={() => pinWebGame(web)}>Change…</Button>
        <Button kind="danger" onClick={() => unpin(web)} disabled={isInUse(web.id)}>Unpin the web game…</Button>
    </>
);

function Files({game}: Props) {
    const {id, entry} = game;
    return (
        <>
            <hr />
            {entry!.managed && <Button act={backUp(id)} disabled={isInUse(id)}>Back up…</Button>}
            <Button kind="danger" onClick={() => leave(game)} disabled={isInUse(id)}>
                {entry!.managed ? 'Uninstall…' : 'Remove from the library…'}
            </Button>
        </>
    );
}

/// What one does often with a game, beside its main button; with `at` only the menu, where the player pressed.
export function GameMenu({game, at}: Props & {at?: Pointed}) {
    const {id, entry, project, web} = game;
    return (
        <>
            {!at && <Marks game={game} areRows={false} />}
            <Menu label="More" icon="more" kind="plain" at={at}>
                {at && <Marks game={game} areRows />}
                {(web || project?.browser) && (
                    <Button act={() => playInBrowser(id, true)} disabled={isInUse(id)}
                        title="Leaves no trace on this PC">
                        Play in a private session
                    </Button>
                )}
                <InLibrary game={game} />
                {entry && <GameShortcuts gameId={id} />}
                {entry && (
                    <Button act={() => connectTool(game)} title="It can put a panel into its overlay">
                        Connect this game
                    </Button>
                )}
                {project?.source && <OnTheWeb game={game} />}
                {project && <OwnCopy game={game} />}
                {web && <PinnedPage web={web} />}
                {entry && <Files game={game} />}
            </Menu>
        </>
    );
}

/// The menu of the game on whose cover or row the player pressed the right mouse button.
export function PointedGame() {
    const at = pointed.value;
    return at && <GameMenu key={`${at.x} ${at.y} ${at.gameId}`} game={gameOf(at.gameId)} at={at} />;
}
