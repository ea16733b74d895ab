// Builds of a game to come, on their way from a creator's ZIP to a private preview.
import {invoke, type Refusal} from '../core/api';
import {longWork} from '../core/long-work';
import {list, number, optional, received, record, text} from '../core/received';
import type {ListingTarget, UploadSelection} from '../core/records';
import {ownedByPlayer, player} from '../core/state';
import {change} from './requests';

export interface Build {
    buildId: string;
    version: string;
    state: string;
    /// Both known once it was submitted.
    architecture: string | null;
    launchPath: string | null;
    /// While it is published.
    publicationId: string | null;
}

export interface Builds {
    target: ListingTarget;
    /// Whether the listing takes a new one.
    canReserve: boolean;
    /// The newest first.
    builds: Build[];
}

export async function buildsOf(listingId: string): Promise<Builds> {
    const answer = await invoke('marketplace_request', {action: 'builds', data: {listingId}});
    const {listing, builds} = received<{listing: ListingTarget & {canReserve: boolean}; builds: Build[]}>(answer, {
        listing: record<ListingTarget & {canReserve: boolean}>(
            {spaceId: text, listingRevision: number, ownershipRevision: number}),
        builds: list(record<Build>({
            buildId: text, version: text, state: text, architecture: optional(text), launchPath: optional(text),
            publicationId: optional(text),
        })),
    });
    const {spaceId, listingRevision, ownershipRevision, canReserve} = listing;
    return {
        target: {accountKey: player.peek() ?? '', spaceId, listingId, listingRevision, ownershipRevision},
        canReserve, builds,
    };
}

/// The package that the core holds, the listing for which it was chosen, and the build that it was announced as.
interface Package {
    target: ListingTarget;
    selection: UploadSelection;
    buildId?: string;
}
export const chosen = ownedByPlayer<Package | null>(null);

export async function chooseZip(target: ListingTarget, buildId?: string) {
    const selection = await invoke('choose_marketplace_zip', {target});
    if (selection) chosen.value = {target, selection, buildId};
    return !!selection;
}

/// It is not sent on either.
export async function forgetZip() {
    const now = chosen.peek();
    isStopped = true;
    chosen.value = null;
    if (now) await invoke('release_marketplace_zip', {selectionId: now.selection.id, keepSelection: false});
}

/// The build that is brought to the players now, and what is done with it. Bytes are counted while it is sent.
interface Way {
    buildId: string;
    phase: 'sending' | 'checking' | 'publishing';
    done: number;
    total: number;
}
export const underWay = ownedByPlayer<Way | null>(null);
let isStopped = false;

const hearOf = longWork({
    endsWith: 'session',
    loss: () => underWay.value?.phase === 'sending'
        && 'A build is being sent. That ends now, and goes on from its listing.',
    steps: {marketplace: () => (underWay.value ? [underWay.value] : [])},
});

export const followBuilds = () => hearOf('marketplace-build-upload-progress', ({buildId, bytesSent: done}) => {
    const now = underWay.peek();
    if (now?.buildId === buildId && now.phase === 'sending') underWay.value = {...now, done};
});

export async function stopSending() {
    isStopped = true;
    await invoke('release_marketplace_zip', {selectionId: chosen.peek()!.selection.id, keepSelection: true});
}

/// The package is not the announced one, or was chosen for an earlier text of the listing.
const isOther = ({code}: Refusal) => code === 'build_file_changed' || code === 'build_selection_changed';

/// Sends the chosen package, for the listing as it is now. Answers false when the player ended that, which is no
/// refusal.
async function send({target}: Of, {buildId}: Known) {
    const {selection: {id: selectionId, file}} = chosen.peek()!;
    isStopped = false;
    underWay.value = {buildId, phase: 'sending', done: 0, total: file.sizeBytes};
    try {
        await invoke('upload_marketplace_zip', {target, buildId, selectionId});
    } catch (refusal) {
        if (isStopped) return false;
        if (isOther(refusal as Refusal)) await forgetZip();   // the next try asks for it anew
        throw refusal;
    }
    await forgetZip();
    return true;
}

/// A listing, as far as its builds need it.
export interface Of {
    title: string;
    target: ListingTarget;
}
type Known = Pick<Build, 'buildId' | 'version'>;

const changeBuild = (action: string, {title}: Of, {version}: {version: string}, data: object) =>
    change({action, title: `${title} ${version}`, data});

/// Asks for the next step with a build.
function step(phase: Way['phase'], action: string, of: Of, build: Known) {
    underWay.value = {buildId: build.buildId, phase, done: 0, total: 0};
    return changeBuild(action, of, build, {buildId: build.buildId});
}
const submit = (of: Of, build: Known) => step('checking', 'build-submit', of, build);
const deliver = async (of: Of, build: Known) => await send(of, build) && !!await submit(of, build);

/// Why builds were not published, by their ids. What cannot be played never will be.
export const faults = ownedByPlayer<Record<string, {text: string; isFinal: boolean}>>({});

/// Publishes a build if `isReady` says so. Answers false when the player ended that.
async function publishWhen(of: Of, build: Known, isReady: () => Promise<boolean>) {
    const {[build.buildId]: _, ...others} = faults.peek();
    faults.value = others;
    try {
        if (!await isReady()) return false;
        await step('publishing', 'preview-publish', of, build);
        return true;
    } catch (refusal) {
        const {message: text, code} = refusal as Refusal;
        faults.value = {...others, [build.buildId]: {text, isFinal: code === 'build_invalid'}};
        throw refusal;
    } finally {
        underWay.value = null;
    }
}

/// Makes the chosen package a new build, and brings that to the players.
export async function publishZip(of: Of, version: string) {
    const now = chosen.peek()!, {sizeBytes, sha256} = now.selection.file;
    const answer = await changeBuild('build-reserve', of, {version},
        {listingId: of.target.listingId, version, archiveBytes: sizeBytes, archiveSha256: sha256});
    const build = {buildId: received<{buildId: string}>(answer, {buildId: text}).buildId, version};
    chosen.value = {...now, buildId: build.buildId};
    return publishWhen(of, build, () => deliver(of, build));
}

/// The same with a build that was left on its way. Its package is asked for once more when neither the service nor the
/// core has it.
export const finish = (of: Of, build: Build) => publishWhen(of, build, async () => {
    if (build.state !== 'upload-pending') return true;
    try {
        return !!await submit(of, build);
    } catch (refusal) {
        if ((refusal as Refusal).code !== 'upload_missing') throw refusal;
    }
    const isHere = chosen.peek()?.buildId === build.buildId;
    return (isHere || await chooseZip(of.target, build.buildId)) && deliver(of, build);
});

export const takeBack = (of: Of, build: Build) =>
    changeBuild('preview-unpublish', of, build, {publicationId: build.publicationId});
