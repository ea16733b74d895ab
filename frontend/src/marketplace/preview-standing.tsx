import {useAnswer} from '../core/answer';
import {invoke} from '../core/api';
import type {Preview, PreviewStatus, PreviewTarget} from '../core/records';
import {page, path} from '../core/route';
import {isOffline, runningOf} from '../core/state';
import {duration, size} from '../core/words';
import {Button} from '../parts/button';
import {Progress} from '../parts/controls';
import {tell} from '../parts/toast';
import {hasFailed, install, keyOf, play, repair, standing, stop, stopWork, works} from './previews';

/// What this computer has of a preview. Looked at again when something was done to it, and when it begins or ends.
export function usePreview(target: PreviewTarget) {
    const isWorkedOn = !!works.value[target.publicationId], running = runningOf.value.get(keyOf(target));
    const ask = async () => ({status: await invoke('marketplace_preview_local_status', {target}), isPlayed: !!running});
    const {answer, refusal, look} = useAnswer(ask, [target, isWorkedOn, !!running]), told = answer.value;
    // The core tells when another account plays it, who alone may stop it. Until then it is the player's own.
    const isOthers = told?.isPlayed && told.status !== 'running';
    // What has ended is still there, also when the service does not tell now.
    const isOver = told?.status === 'running' && !running;
    const status: PreviewStatus | null =
        running && !isOthers ? 'running' : isOver ? 'installed' : told && told.status;
    return {status, refusal: refusal.value, look, seconds: running?.seconds ?? 0};
}
type Standing = ReturnType<typeof usePreview>;

export const addressOf = ({publicationId}: PreviewTarget) => `/preview/${publicationId}`;

/// Whoever went elsewhere meanwhile is told.
async function installAndTell({title, target}: Preview) {
    const done = await install(target), isSeen = page.peek() === addressOf(target) || path.peek() === '/marketplace';
    if (done && !isSeen) tell(`${title} ${target.version} is installed.`,
        {word: 'Play', act: () => play(target), isTaken: () => runningOf.value.has(keyOf(target))});
}

interface ButtonProps {
    preview: Preview;
    now: Standing;
    /// One of many in a list is no main button.
    kind?: 'primary' | 'plain';
}

/// What the player most likely wants to do with a preview now. The button that stops it is never the one that started
/// it.
export function PreviewButton({preview, now: {status, refusal, look}, kind = 'primary'}: ButtonProps) {
    const {target} = preview, work = works.value[target.publicationId];
    if (work) {
        return (
            <Button key="cancel" icon="close" disabled={work.phase === 'stopping'} act={() => stopWork(target)}>
                Cancel
            </Button>
        );
    }
    if (status === 'running')
        return <Button key="stop" icon="stop" act={() => stop(target)}>Stop</Button>;
    if (status === 'installed')
        return <Button key="play" kind={kind} icon="play" act={() => play(target)}>Play</Button>;
    if (status === 'damaged')
        return <Button key="repair" kind={kind} icon="refresh" act={() => repair(target)}>Repair</Button>;
    if (!status && refusal) return <Button key="again" act={look}>Try again</Button>;
    return status === 'available' && (
        <Button key="install" kind={kind} icon="downloads" disabled={isOffline.value}
            act={() => installAndTell(preview)}>Install</Button>
    );
}

/// Where it stands, in a sentence.
export function PreviewStanding({preview: {title, target}, now}: {preview: Preview; now: Standing}) {
    const {status, refusal, seconds} = now, work = works.value[target.publicationId];
    if (work) {
        const {done, total, phase} = work, isCounted = !!total && phase !== 'checking-access';
        return (
            <div class="job-progress" role="status">
                <Progress label={`${title}: ${standing(work)}`} share={isCounted ? done / total : undefined} />
                <small>{standing(work)}</small>
            </div>
        );
    }
    if (status === 'running') return <small class="good">Playing for {duration(seconds)}.</small>;
    if (refusal) return <small class="reason" role="alert">{refusal}</small>;
    if (status === 'damaged')
        return <small class="reason">Its files are not the reviewed ones any more. Repair brings these back.</small>;
    if (status === 'unsupported') return <small>It does not run on this PC.</small>;
    if (status === 'available') return <small>{size(target.archiveBytes)} to download.</small>;
    if (status && hasFailed(target)) {
        return (
            <small class="reason" role="alert">
                It ended at once. If no window came, “Check its files” may tell why.
            </small>
        );
    }
    return <small>{status && 'Installed.'}</small>;
}
