// Reading a download: where it stands, and how long it still takes.
import {isWaiting} from '../core/job-status';
import type {Entry, Job, Release, ReleaseAsset} from '../core/records';
import type {Project} from './catalogue';

/// What the launcher does with a job, in a word.
export const statusWords: Record<Job['status'], string> = {
    queued: 'Queued', scheduled: 'Waiting', downloading: 'Downloading', verifying: 'Verifying',
    extracting: 'Unpacking', activating: 'Installing', paused: 'Paused', failed: 'Failed', cancelled: 'Cancelled',
    complete: 'Installed',
};

/// Until when the server wants to be left alone, which also holds after "Try again". Between two tries the launcher
/// itself waits for some seconds, and nothing is to be said of those.
export const serverWait = (job: Job, now = Date.now()) =>
    (isWaiting(job) && job.retry.nextAt > now + 20_000 ? job.retry.nextAt : undefined);

/// How far the present step is, from 0 to 1; nothing while that cannot be told.
export function share(job: Job): number | undefined {
    switch (job.status) {
        case 'extracting':
        case 'activating': return job.progress / 100;
        case 'verifying': return undefined;
        case 'complete': return 1;
        default: return job.total ? Math.min(1, job.downloaded / job.total) : 0;
    }
}

export function secondsLeft(job: Job): number | undefined {
    return job.status === 'downloading' && job.speed ? Math.max(0, job.total - job.downloaded) / job.speed : undefined;
}

/// The files of a release that the launcher installs by itself.
export const installable = (release?: Release): ReleaseAsset[] => release?.assets.filter(file => file.managed) ?? [];

/// What is to be said of a release that is not the newest.
export const newerRelease = (release?: Release) =>
    (release?.newerTag ? ` ${release.newerTag} is newer, but holds nothing that can be installed from here.` : '');

/// Whether the launcher can install a project: its release has a file for that, or is still to be looked up.
export const canInstall = (project: Project, release?: Release) =>
    release ? installable(release).length > 0 : !!project.reviewed && project.mode !== 'manual';

const isInstalled = (entry: Entry, {releaseId}: Release, file: ReleaseAsset) =>
    entry.releaseId === releaseId && entry.assetId === file.id && entry.packageSha256 === file.sha256
    && entry.dependencySha256 === (file.dependency?.sha256 ?? null);

/// Whether the player stays with another version than the one that the job would install.
export const isHeld = ({release, asset}: Job, entry?: Entry) =>
    !!entry?.packageSha256 && entry.updates.hold && !isInstalled(entry, release, asset);

const versionParts = /^([^0-9]*)([0-9]+(?:\.[0-9]+){0,3})$/;

/// Whether a release comes before the installed one, as the core has it (`compare_versions`): number by number, where
/// both are written alike. A host may take its newest release back.
export function isOlder({tag}: Release, {packageVersion}: Entry): boolean {
    const [, prefix, numbers] = versionParts.exec(tag.trim()) ?? [];
    const [, ownPrefix, ownNumbers] = versionParts.exec(packageVersion?.trim() ?? '') ?? [];
    if (!numbers || !ownNumbers || prefix.toLowerCase() !== ownPrefix.toLowerCase()) return false;
    const own = ownNumbers.split('.'), other = numbers.split('.');
    const steps = [0, 1, 2, 3].map(i => Number(other[i] ?? 0) - Number(own[i] ?? 0));
    return (steps.find(step => step !== 0) ?? 0) < 0;
}

/// The file that would bring an installed game to its newest release. There is none when it came from one of that
/// release's files or from a newer release, or when the player stays with what is installed.
export function updateFor(entry: Entry, release?: Release): ReleaseAsset | undefined {
    if (!release || !entry.packageSha256 || entry.updates.hold || isOlder(release, entry)) return undefined;
    const files = installable(release);
    return files.some(file => isInstalled(entry, release, file)) ? undefined : files[0];
}

/// What "Install" or "Update" fetches.
export const fileFor = (release?: Release, entry?: Entry) =>
    (entry ? updateFor(entry, release) : installable(release)[0]);

/// Whether a newer release takes the place of a download that failed. A repair is about the installed one alone.
export const isOvertaken = ({status, release, asset}: Job, newest?: Release, entry?: Entry) =>
    status === 'failed' && newest?.releaseId !== release.releaseId && !!fileFor(newest, entry)
    && !(entry && isInstalled(entry, release, asset));
