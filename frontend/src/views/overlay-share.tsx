import {useSignal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import type {Audience, Capture, VideoDetails} from '../core/records';
import {watch} from '../core/watch';
import {position} from '../core/words';
import * as profile from '../library/own-profile';
import {Button} from '../parts/button';
import {Choice, Progress, Tick} from '../parts/controls';
import {ask, closeDialog} from '../parts/dialog';
import {Preview} from './captures';
import './overlay-share.css';

const audiences: [Audience, string][] = [['public', 'Everybody'], ['friends', 'Friends'], ['private', 'Only you']];

function AudienceField({value, change}: {value: Audience; change: (value: Audience) => void}) {
    return (
        <div class="field">
            Who may see it
            <Choice label="Who may see it" value={value} options={audiences} change={change} />
        </div>
    );
}

function PictureForm({one}: {one: Capture}) {
    const audience = useSignal<Audience>('public');
    const add = () => profile.addPicture(one, audience.value).then(closeDialog);
    return (
        <>
            <Preview one={one} />
            <p>All of the picture goes there, with the game’s title.</p>
            <AudienceField value={audience.value} change={next => (audience.value = next)} />
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" autofocus act={add}>Add to profile</Button>
            </footer>
        </>
    );
}

const longest = 120, latestStart = 3600;

/// The last half minute: a replay is saved when something has happened.
function detailsOf({seconds, title}: Capture): VideoDetails {
    const length = Math.min(seconds, 30), start = Math.min(seconds - length, latestStart);
    return {id: crypto.randomUUID(), start, length, title, description: '', audience: 'public', rights: false};
}

interface SliderProps {
    label: string;
    value: number;
    least: number;
    most: number;
    change: (value: number) => void;
}

function Slider({label, value, least, most, change}: SliderProps) {
    return (
        <label class="slider">
            {label}
            <input type="range" min={least} max={most} value={value} aria-valuetext={position(value)}
                onInput={event => change(event.currentTarget.valueAsNumber)} />
            <output>{position(value)}</output>
        </label>
    );
}

function VideoForm({one, old}: {one: Capture; old?: VideoDetails}) {
    const details = useSignal(old ?? detailsOf(one)), {start, length, title, description, audience, rights} = details.value;
    const change = (changed: Partial<VideoDetails>) => void (details.value = {...details.value, ...changed});
    /// Another range is another video.
    const cut = (start: number, length: number) =>
        change({id: crypto.randomUUID(), start, length: Math.min(length, one.seconds - start)});
    const send = () => {
        closeDialog();
        void profile.send({captureId: one.id, details: details.value});
    };
    return (
        <form onSubmit={event => event.preventDefault()}>
            <div class="range">
                <Slider label="From" value={start} least={0} most={Math.min(one.seconds - 1, latestStart)}
                    change={next => cut(next, length)} />
                <Slider label="Length" value={length} least={1} most={Math.min(one.seconds - start, longest)}
                    change={next => cut(start, next)} />
            </div>
            <label class="field">
                Title
                <input type="text" maxLength={90} value={title}
                    onInput={event => change({title: event.currentTarget.value})} />
            </label>
            <label class="field">
                What happens in it
                <textarea rows={2} maxLength={240} autofocus value={description}
                    onInput={event => change({description: event.currentTarget.value})} />
            </label>
            <AudienceField value={audience} change={next => change({audience: next})} />
            <Tick isOn={rights} change={isOn => change({rights: isOn})}>
                I may share this video
                <small>Also what is heard in it, and whoever is seen.</small>
            </Tick>
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" type="submit" onClick={send}
                    disabled={!title.trim() || !description.trim() || !rights || profile.isSending.value}>
                    {profile.isSending.value ? 'Another is on its way' : 'Add to profile'}
                </Button>
            </footer>
        </form>
    );
}

const show = (one: Capture, old?: VideoDetails) => ask('Add to your profile',
    one.kind === 'screenshot' ? <PictureForm one={one} /> : <VideoForm one={one} old={old} />);

export const shareButton = (one: Capture) =>
    <Button icon="person" onClick={() => show(one)}>Add to profile…</Button>;

/// How what was added last gets on.
export function Shared({captures}: {captures: Capture[]}) {
    useEffect(() => watch(5, profile.lookAtVideo), []);
    const {video, isSending, refusal, arrived} = profile, now = video.value;
    if (!now) return arrived.value ? <p role="status" class="shared">“{arrived}” is on your profile.</p> : null;
    const {captureId, details} = now, capture = captures.find(({id}) => id === captureId);
    if (isSending.value) {
        return (
            <div role="status" class="shared">
                “{details.title}” is on its way to your profile. You can go on playing.
                <Progress label="Video for your profile" />
            </div>
        );
    }
    return (
        <div role="alert" class="shared">
            <span>“{details.title}” is not on your profile yet. {refusal}</span>
            <div class="buttons">
                <Button kind="primary" icon="refresh" onClick={() => profile.send(now)}>Try again</Button>
                {capture && <Button onClick={() => show(capture, details)}>Change…</Button>}
                <Button kind="quiet" onClick={profile.forgetVideo}>Leave it</Button>
            </div>
        </div>
    );
}
