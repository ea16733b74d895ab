import {signal, useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import {invoke, mediaSource} from '../core/api';
import type {Draft, Upload, UploadFile, UploadSelection, Workspace} from '../core/records';
import {account} from '../core/state';
import {count, joined, size} from '../core/words';
import {projectOf, projects, search} from '../library/catalogue';
import * as media from '../library/uploads';
import {Button} from '../parts/button';
import {Empty, Progress, Row, Select} from '../parts/controls';
import {ask, confirm} from '../parts/dialog';
import {Film} from '../parts/film';
import {Icon} from '../parts/icon';
import {tell} from '../parts/toast';
import './your-media.css';

const titleOf = (projectId: string) => projectOf.value.get(projectId)?.title ?? projectId;

/// Where the last file went: the next one mostly goes there too.
const target = {space: signal(''), project: signal('')};

/// Finds a project by its title. What was chosen stands in the field until something else is typed.
function ProjectField() {
    const query = useSignal<string | null>(null), chosen = target.project.value;
    const found = query.value ? search(projects.value, query.value).slice(0, 5) : [];
    const choose = (id: string) => {
        target.project.value = id;
        query.value = null;
    };
    const pressed = (event: KeyboardEvent) => {
        if (event.key === 'Enter' && found[0]) choose(found[0].id);
        if (event.key === 'Escape') query.value = null;
    };
    return (
        <div class="project-field">
            <input type="text" aria-label="Project" placeholder="Project" spellcheck={false}
                value={query.value ?? (chosen && titleOf(chosen))} onKeyDown={pressed}
                onInput={({currentTarget: field}) => (query.value = field.value)} />
            {found.length > 0 && (
                <ul>
                    {found.map(({id, title}) => (
                        <li key={id}><button type="button" onClick={() => choose(id)}>{title}</button></li>
                    ))}
                </ul>
            )}
        </div>
    );
}

function Picture({preview, kind}: {preview?: string | null; kind: UploadFile['kind']}) {
    return (
        <span class="medium">
            {preview ? <img src={preview} alt="" /> : <Icon name={kind === 'video' ? 'play' : 'picture'} />}
        </span>
    );
}

/// A file that was chosen and waits for its place.
function Chosen({selection: {id, file, preview}, spaces}: {selection: UploadSelection; spaces: Workspace[]}) {
    const space = spaces.some(one => one.id === target.space.value) ? target.space.value : spaces[0]?.id ?? '';
    return (
        <li>
            <Picture preview={preview} kind={file.kind} />
            <div>
                {file.name}
                <small>{size(file.sizeBytes)}</small>
            </div>
            <div class="buttons">
                <Select label="Workspace" value={space} options={spaces.map(({id, title}) => [id, title] as const)}
                    change={id => (target.space.value = id)} />
                <ProjectField />
                <Button kind="primary" act={() => media.begin(id, space, target.project.value)}>Send</Button>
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
    const {id, file, projectId, phase, active, transferredBytes, error, selectionId} = upload;
    const isOver = phase === 'ready', needsFile = phase === 'needs-file' || phase === 'error' && !selectionId;
    const reason = !active && !isOver && phase !== 'paused' && error;
    const drop = () => media.cancel(id);
    const askAndDrop = async () => confirm(
        `Cancel ${file.name}?`, 'What has arrived so far is not used. You can send the file anew.', 'Cancel it', drop);
    return (
        <li>
            <div>
                {file.name} <small>{titleOf(projectId)}</small>
                {!isOver && <Progress share={media.shareOf(upload)} label={`${file.name}: ${phases[phase]}`} />}
                <small>
                    <strong>{phases[phase]}</strong>{' '}
                    {isOver ? size(file.sizeBytes) : `${size(transferredBytes)} of ${size(file.sizeBytes)}`}
                    {reason && <span class={phase === 'error' ? 'reason' : ''}> · {reason}</span>}
                </small>
            </div>
            <div class="buttons">
                {active && <Button icon="pause" act={() => media.pause(id)}>Pause</Button>}
                {!active && !isOver && (needsFile
                    ? <Button icon="folder" act={() => media.resumeWithFile(id)}>Choose the file…</Button>
                    : <Button icon="play" act={() => media.resume(id)}>Go on</Button>)}
                <Button kind="quiet" icon="close" aria-label={isOver ? 'Remove from this list' : 'Cancel'}
                    act={isOver ? drop : askAndDrop} />
            </div>
        </li>
    );
}

/// Drafts are private: their addresses hold for this session and this account only.
function DraftTile({draft: {id, name, kind, projectId, state}, session}: {draft: Draft; session: string}) {
    const address = (size: 'full' | 'thumbnail') =>
        `raradu-private://localhost/${session}/${account.value!.accountKey}/${id}/draft/${size}`;
    const show = () => ask(name, kind === 'video' ? <Film address={address('full')} poster="" label={name} />
        : <img class="shown" src={mediaSource(address('full'))} alt={name} />);
    const isShown = state === 'ready' && kind !== 'captions';
    return (
        <li>
            <button type="button" disabled={!isShown} onClick={show}>
                <Picture kind={kind}
                    preview={isShown && kind === 'image' ? mediaSource(address('thumbnail')) : undefined} />
                {name}
                <small>{joined(' · ', titleOf(projectId), state !== 'ready' && 'not complete')}</small>
            </button>
        </li>
    );
}

function OwnProfile() {
    const {answer} = useAnswer(media.ownProfile, []), accountKey = account.value?.accountKey ?? '';
    if (!answer.value?.images && !answer.value?.videos.length) return null;
    const {profile, images, videos} = answer.value;
    const save = (item: Parameters<typeof invoke<'save_profile_media_copy'>>[1]['item']) => async () =>
        tell(`${await invoke('save_profile_media_copy', {item})} is in your Downloads folder.`);
    return (
        <section>
            <h2>On your profile</h2>
            {images > 0 && (
                <Row label={count(images, 'picture')} hint="In one ZIP file">
                    <Button icon="downloads" act={save({kind: 'images', profile, accountKey})}>Save a copy</Button>
                </Row>
            )}
            {videos.map(({id, title}) => (
                <Row key={id} label={title} hint="Video">
                    <Button icon="downloads" act={save({kind: 'video', id, accountKey})}>Save a copy</Button>
                </Row>
            ))}
        </section>
    );
}

export function YourMedia() {
    const check = useAnswer(media.checkUploads, []);
    const spaces = useAnswer(media.workspaces, []);
    const now = media.uploads.value, operations = now?.operations ?? [];
    const drafts = useAnswer(media.drafts, [operations.filter(({phase}) => phase === 'ready').length]);
    useEffect(() => {
        if (spaces.answer.value && !target.space.value) target.space.value = spaces.answer.value[0]?.id ?? '';
    }, [spaces.answer.value]);

    const refusal = check.refusal.value || spaces.refusal.value;
    if (refusal)
        return (
            <Empty title="Your media cannot be shown">
                <p role="alert">{refusal}</p>
                <Button kind="primary" act={() => Promise.all([check.look(), spaces.look()])}>Try again</Button>
            </Empty>
        );
    if (!now || !spaces.answer.value) return null;
    const bound = new Set(operations.map(({selectionId}) => selectionId));
    const waiting = now.selections.filter(({id}) => !bound.has(id)), owned = drafts.answer.value ?? [];
    return (
        <div class="your-media">
            <section>
                <h2>
                    Your media
                    <Button kind="primary" icon="plus" act={media.chooseFile}>Choose a file…</Button>
                </h2>
                <p>
                    Pictures, films and captions for your projects. What you send is private until you publish it.
                </p>
                {now.storageProblem && <p class="reason" role="alert">{now.storageProblem}</p>}
                <ul class="transfers">
                    {waiting.map(one => <Chosen key={one.id} selection={one} spaces={spaces.answer.value!} />)}
                    {[...operations].reverse().map(one => <Sent key={one.id} upload={one} />)}
                </ul>
            </section>
            {owned.length > 0 && spaces.answer.value.filter(({id}) => owned.some(one => one.spaceId === id))
                .map(({id, title}) => (
                    <section key={id}>
                        <h2>{title}</h2>
                        <ul class="drafts">
                            {owned.filter(({spaceId}) => spaceId === id).map(one => (
                                <DraftTile key={one.id} draft={one} session={now.sessionTag!} />
                            ))}
                        </ul>
                    </section>
                ))}
            <OwnProfile />
        </div>
    );
}
