import {useEffect, useRef} from 'preact/hooks';
import {useAnswer} from '../../core/answer';
import {invoke, type Refusal} from '../../core/api';
import type {Pack, PackSubscription} from '../../core/records';
import {path} from '../../core/route';
import {watch} from '../../core/watch';
import {count, joined, size} from '../../core/words';
import type {Game} from '../../library/games';
import {isInUse} from '../../library/game-work';
import {comesAfterPlay, stopMod} from '../../library/mods';
import {
    changePack, changes, gameWithPacks, lookAtListings, lookAtSubscriptions, overlapIn, packs, versionsOf, withTitles,
    type ListedPack,
} from '../../library/workshop';
import {Button} from '../../parts/button';
import {Progress} from '../../parts/controls';
import {ask, closeDialog, prepareQuestion} from '../../parts/dialog';
import {Menu} from '../../parts/menu';
import {tell} from '../../parts/toast';
import './workshop-packs.css';

interface How {
    repair?: boolean;
    restoreFromPublicationId?: string;
    overlapToken?: string;
}

/// The core takes no longer titles, and none with control characters.
const storable = (title: string) => [...title.replace(/\p{Cc}/gu, ' ')].slice(0, 120).join('');

const getting = ({version, archiveBytes}: Pack, word = 'Getting') =>
    `${word} version ${version}, ${size(archiveBytes)}`;

/// Where another pack replaces the same textures, the player decides.
async function install(pack: ListedPack, version: Pack, how: How = {}) {
    const {listingId, title} = pack, {publicationId} = version;
    const pose = prepareQuestion();
    const act = () =>
        invoke('install_workshop_pack', {listingId, publicationId, listingTitle: storable(title), ...how});
    try {
        const what = getting(version, how.repair ? 'Repairing' : 'Getting');
        await changePack(listingId, {what, bytes: version.archiveBytes, canStop: true}, act);
    } catch (refusal) {
        const overlap = overlapIn(refusal);
        if (!overlap) throw refusal;
        const accept = async () => {
            closeDialog();
            await install(pack, version, {...how, repair: undefined, overlapToken: overlap.token});
        };
        const question = how.repair ? `Use the repaired ${title}?` : `Use ${title} too?`;
        pose(question, () => ask(question, (
            <>
                <p>{(refusal as Refusal).message}</p>
                {overlap.items.length > 1 && (
                    <ul>
                        {overlap.items.map(({fileName, sharedTextures}) => (
                            <li key={fileName}>{withTitles(fileName)}: {count(sharedTextures, 'texture')}</li>
                        ))}
                    </ul>
                )}
                <p>Both can stay: the one higher up in your order shows, and you can change that at any time.</p>
                <footer>
                    <Button autofocus onClick={closeDialog}>Not now</Button>
                    <Button kind="primary" act={accept}>Use both</Button>
                </footer>
            </>
        )));
    }
}

async function leave(pack: ListedPack) {
    const {listingId, title} = pack;
    const left = await changePack(listingId, {what: 'Removing'}, () =>
        invoke('unsubscribe_workshop_pack', {listingId}));
    tell({
        removed: `${title} is gone from the game.`,
        preservedLocalCopy: `${title} was changed on this PC, so its file stays in the mods folder. To ` +
            'have the pack again, subscribe and choose “Repair its file”: a copy of yours is kept.',
        alreadyAbsent: `You no longer follow ${title}.`,
    }[left]);
}

/// Where a subscription stands, in a sentence. What holds it back is the core's own.
function standing(mine: PackSubscription, newest?: Pack): string {
    const {current, status, conflict, removing, versionHeld, pendingPublicationId, arrivedBytes} = mine;
    const version = !!current && `Version ${current.version}`, isPlaying = comesAfterPlay(gameWithPacks);
    if (conflict) return joined(' ', version && `${version}.`, withTitles(conflict));
    if (removing && status !== 'removalHeld') return 'Leaves the game as soon as nobody uses it.';
    if (pendingPublicationId) return joined(' ', version && `${version}.`, 'Another version was not finished.');
    if (status === 'installed' && current) {
        if (versionHeld) return `${version}. You stay with it.`;
        const isNewest = !newest || newest.publicationId === current.publicationId;
        return isNewest ? `${version}, up to date.` : `${version}. The newer ${newest.version} comes by itself.`;
    }
    const why = {
        pending: 'Comes in a moment.',
        installed: 'Installed.',
        publicationHeld: 'The Workshop offers no version of it now.',
        compatibilityHeld: 'Another mod is in its way.',
        gameBusy: isPlaying ? 'Goes on when you have stopped playing.' : 'Waits until the game is free.',
        locationChanged: 'Comes along when the game is here again.',
        downloadsPaused: isPlaying ? 'Goes on when you have stopped playing.'
            : 'Waits, as your download settings have it.',
        retry: current ? 'Looked at again soon. If you changed its file, repair it.'
            : arrivedBytes ? 'Not all of it is here yet. It goes on by itself.'
            : 'The last try failed. It is tried again by itself. If a changed file of yours is in its place, '
                + 'repair it.',
        removing: '',
        removalHeld: 'Another mod needs it.',
    }[status];
    return joined(' ', version && `${version}.`, why);
}

/// Whether the player stays with the installed version.
const hold = ({listingId}: ListedPack, {publicationId}: Pack, held: boolean) => () =>
    changePack(listingId, {what: 'Saving'}, () =>
        invoke('set_workshop_version_hold', {listingId, installedPublicationId: publicationId, held}));

/// What the player most likely wants to do with a pack now.
function MainButtons({pack, versions}: {pack: ListedPack; versions: Pack[]}) {
    const {listingId, mine} = pack, [newest] = versions;
    const get = (version: Pack, how?: How) =>
        ({act: () => install(pack, version, how), disabled: isInUse(gameWithPacks)});
    if (!mine) return newest && <Button icon="plus" {...get(newest)}>Subscribe</Button>;
    const {current, pendingPublicationId, status, removing, versionHeld} = mine;
    if (status === 'removalHeld') {
        const keep = () =>
            changePack(listingId, {what: 'Keeping'}, () => invoke('keep_workshop_subscription', {listingId}));
        return <Button act={keep}>Keep it</Button>;
    }
    if (removing || status === 'locationChanged') return null;
    const pending = versions.find(one => one.publicationId === pendingPublicationId);
    if (current && pendingPublicationId) {
        const ids = {listingId, installedPublicationId: current.publicationId, pendingPublicationId};
        const stay = () =>
            changePack(listingId, {what: 'Keeping'}, () => invoke('cancel_workshop_pending_install', ids));
        return (
            <>
                {pending && (
                    <Button {...get(pending, {restoreFromPublicationId: current.publicationId})}>
                        Go on with {pending.version}
                    </Button>
                )}
                <Button act={stay}>Stay with {current.version}</Button>
            </>
        );
    }
    if (current && versionHeld) return <Button act={hold(pack, current, false)}>Resume updates</Button>;
    if (!newest) return null;
    if (status === 'compatibilityHeld') return <Button {...get(newest)}>Try again</Button>;
    if (newest.publicationId === current?.publicationId) return null;
    return (
        <Button icon="downloads" {...get(newest)}>
            {current ? `Update to ${newest.version}` : 'Get it now'}
        </Button>
    );
}

/// Whether the game and its other mods are what the pack needs, before anything is downloaded.
function CheckNeeds({pack: {listingId, title}, version}: {pack: ListedPack; version: Pack}) {
    const {publicationId, archiveSha256} = version;
    const check = async () => {
        await changePack(listingId, {what: 'Checking'}, () =>
            invoke('check_workshop_requirements', {listingId, publicationId, archiveSha256}));
        tell(`${title} fits your game.`);
    };
    return (
        <Menu label={`More for ${title}`} icon="more">
            <Button act={check} disabled={isInUse(gameWithPacks)}>Check whether it fits</Button>
        </Menu>
    );
}

function More({pack, mine, versions}: {pack: ListedPack; mine: PackSubscription; versions: Pack[]}) {
    const {current, versionHeld, removing, pendingPublicationId, status} = mine, [newest] = versions;
    const isSettled = !removing && !pendingPublicationId && status !== 'locationChanged';
    const at = versions.findIndex(one => one.publicationId === current?.publicationId);
    const earlier = at < 0 ? [] : versions.slice(at + 1), repaired = versionHeld ? versions[at] : newest;
    return (
        <Menu label={`More for ${pack.title}`} icon="more">
            {isSettled && current && (
                <>
                    {!versionHeld && (
                        <Button act={hold(pack, current, true)}>Stay with version {current.version}</Button>
                    )}
                    {earlier.map(version => (
                        <Button key={version.publicationId} disabled={isInUse(gameWithPacks)} act={() =>
                            install(pack, version, {restoreFromPublicationId: current.publicationId})}>
                            Go back to version {version.version}
                        </Button>
                    ))}
                </>
            )}
            {isSettled && repaired && (
                <Button act={() => install(pack, repaired, {repair: true})} disabled={isInUse(gameWithPacks)}>
                    Repair its file
                </Button>
            )}
            <Button act={() => leave(pack)}>Unsubscribe</Button>
        </Menu>
    );
}

/// What the service answers about something. While it refuses, it is asked again.
function useService<Value>(ask: () => Promise<Value>, about: unknown[]) {
    const found = useAnswer(ask, about), isRefused = !!found.refusal.value;
    useEffect(() => (isRefused ? watch(10, found.look) : undefined), [isRefused, ...about]);
    return found;
}

function PackRow({pack}: {pack: ListedPack}) {
    const {listingId, title, listing, mine} = pack, change = changes.value[listingId];
    const installed = mine?.current?.publicationId;
    const {answer, refusal} = useService(async () => (listing ? versionsOf(listing) : []), [listing, installed]);
    const versions = answer.value ?? [], [newest] = versions;
    const isHeld = !!mine?.conflict || mine?.status === 'compatibilityHeld';
    const coming = versions.find(one => one.publicationId === mine?.pendingPublicationId)
        ?? (mine?.versionHeld ? mine.current : newest);
    const total = change ? change.bytes : coming?.archiveBytes, arrived = total && mine?.changing && mine.arrivedBytes;
    const what = change?.what ?? (arrived && coming && getting(coming));
    const row = useRef<HTMLLIElement>(null), isLinked = path.value.endsWith(`/mods/${listingId}`);
    useEffect(() => void (isLinked && row.current!.scrollIntoView({block: 'center'})), [isLinked]);
    return (
        <li ref={row}>
            <div>
                <strong class={isLinked ? 'news' : ''}>{title}</strong>
                {listing && <small>by {listing.author}</small>}
                {listing && <p class="soft">{listing.about}</p>}
                <div class="pack-standing" role="status">
                    {(change || !!arrived) && (
                        <Progress label={what || 'Download'} share={arrived ? arrived / total : undefined} />
                    )}
                    <small class={what ? '' : isHeld ? 'reason' : mine?.status === 'installed' ? 'good' : ''}>
                        {what ? `${what}${arrived ? `: ${size(arrived)} are here.` : '…'}`
                            : mine ? standing(mine, newest)
                            : newest ? `Version ${newest.version}, ${size(newest.archiveBytes)}` : refusal}
                    </small>
                </div>
            </div>
            <span class="buttons" role="group" aria-label={title}>
                {(change ? change.canStop : !!arrived) && (
                    <Button key="stop" icon="stop" aria-label={`Stop getting ${title}`} title="Stop"
                        act={() => stopMod(listingId)} />
                )}
                {(change || !arrived) && <MainButtons pack={pack} versions={versions} />}
                {mine ? <More pack={pack} mine={mine} versions={versions} />
                    : newest && <CheckNeeds pack={pack} version={newest} />}
            </span>
        </li>
    );
}

export function WorkshopPacks({game}: {game: Game}) {
    const isArriving = Object.keys(changes.value).length > 0 || packs.value.some(({mine}) => mine?.changing);
    const own = useAnswer(lookAtSubscriptions, [isArriving], isArriving ? 1 : 10);
    const listed = useService(lookAtListings, []);
    const refusal = own.refusal.value || listed.refusal.value;
    return (
        <section class="workshop-packs">
            <h2>Texture packs</h2>
            <p class="soft">
                {game.entry ? 'Subscribe once: a pack is there when you next play, and stays up to date.'
                    : 'Install the game first. Then a click brings a pack into it, and keeps it up to date.'}
            </p>
            {refusal && <p role="alert" class="soft">{refusal}</p>}
            <ul>{packs.value.map(pack => <PackRow key={pack.listingId} pack={pack} />)}</ul>
        </section>
    );
}
