import {invoke} from '../../core/api';
import type {ProjectPage} from '../../core/commands';
import {checkRelease, choose, isOffline, releases, saveSettings, settings} from '../../core/state';
import {gameOf, type Game} from '../../library/games';
import {step} from '../../library/discovery';
import {backUp, isInUse} from '../../library/game-work';
import {installable, isOlder, newerRelease, updateFor} from '../../library/jobs';
import {importProgram, playInBrowser} from '../../library/play';
import {Button} from '../../parts/button';
import {confirm} from '../../parts/dialog';
import {Menu} from '../../parts/menu';
import {pointed, type Pointed} from '../../parts/pointed';
import {tell} from '../../parts/toast';
import {connectTool} from '../connect-tool';
import {chooseCollections} from './collections';
import {leave} from './files';
import {GameShortcuts} from './shortcuts';
import {pinWebGame, unpin} from '../web-game-form';

export const openProject = ({id}: Game, page?: ProjectPage) => () => invoke('open_project', {gameId: id, ...page});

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

/// What one does often with a game, beside its main button; with `at` only the menu, where the player pressed.
export function GameMenu({game, at}: {game: Game; at?: Pointed}) {
    const {id, choices, project, web} = game;
    const toggle = (name: 'favorite' | 'wishlist' | 'pinned' | 'hidden' | 'followed' | 'librarySaved') =>
        () => choose(id, {[name]: !choices[name]});
    const pin = async () => {
        await toggle('pinned')();
        const {homeShelves} = settings.value!;
        if (!choices.pinned && !homeShelves.includes('pinned'))
            await saveSettings({homeShelves: ['pinned', ...homeShelves]});
    };
    // What a setup program makes joins it in the library.
    const isInstalled = game.entry?.managed && project?.mode !== 'setup';
    const isMissing = !game.entry && !web, [file] = installable(releases.value[id]);
    const favouriteText = choices.favorite ? 'No longer a favourite' : 'Make it a favourite';
    const wishlistText = choices.wishlist ? 'Take off the wishlist' : 'Put on the wishlist';
    return (
        <>
            {!at && (
                <Button icon="star" aria-pressed={choices.favorite}
                    act={toggle('favorite')} aria-label="Favourite" title={favouriteText} />
            )}
            {isMissing && !at && (
                <Button icon="wishlist" aria-pressed={choices.wishlist}
                    act={toggle('wishlist')} aria-label="Wishlist" title={wishlistText} />
            )}
            <Menu label="More" icon="more" kind="plain" at={at}>
                {at && <Button act={toggle('favorite')}>{favouriteText}</Button>}
                {at && isMissing && <Button act={toggle('wishlist')}>{wishlistText}</Button>}
                {(web || project?.browser) && (
                    <Button act={() => playInBrowser(id, true)} disabled={isInUse(id)}
                        title="Leaves no trace on this PC">
                        Play in a private session
                    </Button>
                )}
                <Button onClick={() => chooseCollections(game)}>Collections…</Button>
                {game.entry && <Button act={() => invoke('open_folder', {gameId: id})}>Browse files</Button>}
                <Button act={pin}>{choices.pinned ? 'Unpin' : 'Pin to the library’s top'}</Button>
                {(project || choices.followed) && (
                    <Button act={toggle('followed')}>
                        {choices.followed ? 'Stop following its releases' : 'Follow its releases'}
                    </Button>
                )}
                {choices.ignored && <Button act={() => step('restore', id)}>Suggest it again in Discover</Button>}
                {isMissing && (
                    <Button act={toggle('librarySaved')}>
                        {choices.librarySaved ? 'Take out of the library' : 'Keep in the library'}
                    </Button>
                )}
                <Button act={toggle('hidden')}>{choices.hidden ? 'Show in the library' : 'Hide in the library'}</Button>
                {game.entry && <GameShortcuts gameId={id} />}
                {game.entry && (
                    <Button act={() => connectTool(game)} title="It can put a panel into its overlay">
                        Connect this game
                    </Button>
                )}
                {project?.source && (
                    <>
                        <hr />
                        <Button act={() => lookForRelease(game)} disabled={isOffline.value}>
                            Look for a new release
                        </Button>
                        <Button act={openProject(game)}>Open its website</Button>
                        {project.guide && (
                            <Button act={openProject(game, {setupGuide: true})}>Open the setup guide</Button>
                        )}
                        {project.browser && (
                            <Button act={openProject(game, {browserEdition: true})}>
                                Open it in your own browser
                            </Button>
                        )}
                    </>
                )}
                {project && (
                    <>
                        <hr />
                        <Button act={async () => (isInstalled ? replaceCopy(game) : importProgram(id))}
                            disabled={isInUse(id)}>
                            {isMissing ? 'Add your own copy…' : 'Use another copy…'}
                        </Button>
                        {isMissing && file && (
                            <Button act={() => invoke('queue_adopt_game', {gameId: id, assetId: file.id})}>
                                Take over an installed copy…
                            </Button>
                        )}
                    </>
                )}
                {web && (
                    <>
                        <hr />
                        <Button onClick={() => pinWebGame(web)}>Change…</Button>
                        <Button kind="danger" onClick={() => unpin(web)} disabled={isInUse(id)}>
                            Unpin the web game…
                        </Button>
                    </>
                )}
                {game.entry && (
                    <>
                        <hr />
                        {game.entry.managed && <Button act={backUp(id)} disabled={isInUse(id)}>Back up…</Button>}
                        <Button kind="danger" onClick={() => leave(game)} disabled={isInUse(id)}>
                            {game.entry.managed ? 'Uninstall…' : 'Remove from the library…'}
                        </Button>
                    </>
                )}
            </Menu>
        </>
    );
}

/// The menu of the game on whose cover or row the player pressed the right mouse button.
export function PointedGame() {
    const at = pointed.value;
    return at && <GameMenu key={`${at.x} ${at.y} ${at.gameId}`} game={gameOf(at.gameId)} at={at} />;
}
