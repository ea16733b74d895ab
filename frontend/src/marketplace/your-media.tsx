import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {OwnProfile} from '../community/own-profile';
import {useAnswer} from '../core/answer';
import {invoke, listen, mediaSource} from '../core/api';
import type {Draft, Upload, UploadSelection, Workspace} from '../core/records';
import {privateAddress} from '../core/state';
import {size} from '../core/words';
import {GameField} from '../game-parts/game-field';
import {projectOf} from '../library/catalogue';
import {Button} from '../parts/button';
import {Progress, Row, Select} from '../parts/controls';
import {ask, confirm} from '../parts/dialog';
import {Film} from '../parts/film';
import {Medium} from '../parts/medium';
import {Unshown} from '../parts/unshown';
import * as media from './uploads';
import './your-media.css';

const titleOf = (projectId: string) => projectOf.value.get(projectId)?.title ?? projectId;

/// Where the last file went: the next one mostly goes there too.
let target = {space: '', project: ''};

/// A file that was chosen and waits for its place. As long as the workspaces are not known it can only be let go of.
function Chosen({selection: {id, file, preview}, spaces}: {selection: UploadSelection; spaces: Workspace[] | null}) {
    const wanted = useSignal(target.space), project = useSignal(target.project);
    const space = (spaces?.find(one => one.id === wanted.value) ?? spaces?.[0])?.id ?? '';
    const send = async () => {
        await media.begin(id, space, project.value);
        target = {space, project: project.value};
    };
    return (
        <li>
            <Medium preview={preview} kind={file.kind} />
            <div>
                {file.name}
                <small>{size(file.sizeBytes)}</small>
            </div>
            <div class="buttons">
                {spaces && (
                    <>
                        <Select label="Workspace" value={space} change={id => (wanted.value = id)}
                            options={spaces.map(({id, title}) => [id, title] as const)} />
                        <GameField label="Project" gameId={project.value} choose={id => (project.value = id)} inRow />
                        <Button kind="primary" act={send}>Send</Button>
                    </>
                )}
                <Button kind="quiet" icon="close" aria-label="Do not send" act={() => media.release(id)} />
            </div>
        </li>
    );
}

const phases: Record<Upload['phase'], string> = {
    'reserving': 'Getting ready', 'uploading': 'Sending', 'validating': 'Being checked', 'ready': 'Arrived',
    'paused': 'Paused', 'error': 'Not sent', 'needs-file': 'Choose the same file again to go on',
    'confirmation': 'Sent, but not confirmed yet',
};

function Sent({upload}: {upload: Upload}) {
    const {id, file, projectId, phase, active, transferredBytes, error} = upload, isOver = phase === 'ready';
    const needsFile = phase === 'needs-file';
    const state = phases[phase === 'error' && transferredBytes === file.sizeBytes ? 'confirmation' : phase];
    const reason = !active && !isOver && phase !== 'paused' && error;
    const drop = () => media.cancel(id);
    const askAndDrop = async () => confirm(
        `Stop sending ${file.name}?`, 'What has arrived so far is not used. You can send the file anew.',
        'Stop sending', drop);
    return (
        <li>
            <div>
                {file.name} <small>{titleOf(projectId)}</small>
                {!isOver && <Progress share={media.shareOf(upload)} label={`${file.name}: ${state}`} />}
                <small>
                    <strong>{state}</strong>{' '}
                    {isOver ? size(file.sizeBytes) : `${size(transferredBytes)} of ${size(file.sizeBytes)}`}
                    {reason && <span class={phase === 'error' ? 'reason' : ''}> · {reason}</span>}
                </small>
            </div>
            <div class="buttons">
                {active && <Button icon="pause" act={() => media.pause(id)}>Pause</Button>}
                {/* All of it may have arrived, though its answer has not. */}
                {!active && !isOver && (!needsFile || upload.canCheckCompletion) &&
                    <Button icon="play" act={() => media.resume(id)}>Go on</Button>}
                {!active && needsFile &&
                    <Button icon="folder" act={() => media.resumeWithFile(id)}>Choose the file…</Button>}
                <Button kind="quiet" icon="close" aria-label={isOver ? 'Remove from this list' : 'Cancel'}
                    act={isOver ? drop : askAndDrop} />
            </div>
        </li>
    );
}

/// Drafts are private: their addresses hold for this session and this account only.
function DraftTile({draft: {id, name, kind, projectId}, session}: {draft: Draft; session: string}) {
    const address = (size: 'full' | 'thumbnail') => privateAddress(session, id, `draft/${size}`);
    const show = () => ask(name, kind === 'video' ? <Film address={address('full')} poster="" label={name} />
        : <img class="shown" src={mediaSource(address('full'))} alt={name} />);
    return (
        <li>
            <button type="button" disabled={kind === 'captions'} onClick={show}>
                <Medium kind={kind} preview={kind === 'image' ? mediaSource(address('thumbnail')) : undefined} />
                {name}
                <small>{titleOf(projectId)}</small>
            </button>
        </li>
    );
}

/// What has arrived, by workspace.
function Drafts({spaces, drafts, session}: {spaces: Workspace[]; drafts: Draft[]; session: string}) {
    const listed = spaces.map(space => ({...space, drafts: drafts.filter(({spaceId}) => spaceId === space.id)}));
    return listed.filter(({drafts}) => drafts.length).map(({id, title, drafts}) => (
        <section key={id}>
            <h2>{title}</h2>
            <ul class="drafts">{drafts.map(one => <DraftTile key={one.id} draft={one} session={session} />)}</ul>
        </section>
    ));
}

export function YourMedia() {
    const now = media.uploads.value, operations = now?.operations ?? [];
    // Asked again when the core has lost sight of the account, so that the page says why there is nothing.
    const check = useAnswer(media.checkUploads, [now?.needsIdentity ?? true]);
    const spaces = useAnswer(media.workspaces, []);
    const drafts = useAnswer(media.drafts, [operations.filter(({phase}) => phase === 'ready').length]);
    useEffect(() => listen('tolvu-native-account', media.lookAtUploads), []);    // drafts have new addresses then

    const lookAgain = () => Promise.all([check, spaces, drafts].map(one => one.look()));
    if (check.refusal.value)
        return <Unshown title="Your media cannot be shown" refusal={check.refusal} look={lookAgain} />;
    if (!now) return null;
    const bound = new Set(operations.map(({selectionId}) => selectionId));
    const waiting = now.selections.filter(({id}) => !bound.has(id))
        .sort((one, other) => one.file.name.localeCompare(other.file.name, 'en'));
    const ownSpaces = spaces.answer.value, owned = drafts.answer.value;
    const refusal = spaces.refusal.value || drafts.refusal.value, isLooking = !refusal && !(ownSpaces && owned);
    return (
        <div class="your-media">
            <section>
                <header class="sheet-head">
                    <p>
                        Pictures, films and captions for your projects. What you send is private until you publish it on
                        the website. There you can name it and remove it, too.
                    </p>
                    <span class="buttons">
                        <Button icon="external" act={() => invoke('open_creators_portal')}>Your workspace</Button>
                        <Button kind="primary" icon="plus" act={media.chooseFile}>Choose a file…</Button>
                    </span>
                </header>
                {now.storageProblem && <p class="reason" role="alert">{now.storageProblem}</p>}
                <ul class="market-rows">
                    {waiting.map(one => <Chosen key={one.id} selection={one} spaces={ownSpaces} />)}
                    {[...operations].reverse().map(one => <Sent key={one.id} upload={one} />)}
                </ul>
            </section>
            {refusal && (
                <Row label={<span role="alert">{refusal}</span>}><Button act={lookAgain}>Try again</Button></Row>
            )}
            {isLooking && <p class="looking" role="status">Looking for what you have sent…</p>}
            {now.sessionTag && ownSpaces && owned && (
                <Drafts spaces={ownSpaces} drafts={owned} session={now.sessionTag} />
            )}
            <OwnProfile />
        </div>
    );
}
