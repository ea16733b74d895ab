import {signal, useSignal, type Signal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {openCapture, Preview} from '../../captures/captures';
import {firstClip} from '../../captures/clips';
import {chosen, clipTagOf, personOf, sendClip} from '../../chat/talk';
import {Refusal} from '../../core/api';
import type {Audience, Capture, VideoDetails} from '../../core/records';
import {watch} from '../../core/watch';
import {position} from '../../core/words';
import * as profile from '../../library/own-profile';
import {Button} from '../../parts/button';
import {Choice, Field, Progress, Tick} from '../../parts/controls';
import {ask, closeDialog, prepareClose, thenClose} from '../../parts/dialog';
import './share.css';

const audiences: [Audience, string][] = [['public', 'Everybody'], ['friends', 'Friends'], ['private', 'Only you']];

const AudienceField = ({chosen}: {chosen: Signal<Audience>}) => (
    <div class="field">
        Who may see it
        <Choice label="Who may see it" value={chosen.value} options={audiences}
            change={next => (chosen.value = next)} />
    </div>
);

function PictureForm({one}: {one: Capture}) {
    const audience = useSignal<Audience>('public');
    const add = thenClose(() => profile.addPicture(one, audience.value));
    return (
        <>
            <Preview one={one} />
            <p>All of the picture goes there, with the game’s title.</p>
            <AudienceField chosen={audience} />
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" autofocus act={add}>Add to profile</Button>
            </footer>
        </>
    );
}

/// The player comes from a conversation, and adds a film to send it there. It need not be shown to all.
const isToSend = signal(false);

export function beginToSend() {
    isToSend.value = true;
    profile.arrived.value = null;
}

const longest = 120, latestStart = 3600, longestTitle = 90;

function detailsOf({seconds, title}: Capture): VideoDetails {
    const {start, end} = firstClip(seconds);
    return {
        id: crypto.randomUUID(), start: Math.min(start, latestStart), length: end - start,
        title: [...title].slice(0, longestTitle).join(''), description: '',
        audience: isToSend.value ? 'private' : 'public', rights: false,
    };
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

function VideoForm({one, old = detailsOf(one)}: {one: Capture; old?: VideoDetails}) {
    const title = useSignal(old.title), description = useSignal(old.description);
    const audience = useSignal(old.audience), rights = useSignal(old.rights);
    const range = useSignal({id: old.id, start: old.start, length: old.length}), {id, start} = range.value;
    const rest = one.seconds - start, length = Math.min(range.value.length, rest);
    /// Another range is another video.
    const cut = (change: {start: number} | {length: number}) =>
        (range.value = {...range.value, ...change, id: crypto.randomUUID()});
    const form = useRef<HTMLFormElement>(null);
    /// What is missing may lie below the form's edge.
    const lead = (field: string, advice: string) => {
        form.current!.querySelector<HTMLElement>(field)!.focus();
        throw new Refusal(advice);
    };
    const send = async () => {
        if (!title.value.trim()) lead('input[type=text]', 'Give it a title.');
        if (!description.value.trim()) lead('textarea', 'Describe what happens in it.');
        if (!rights.value) lead('.tick input', 'Tick that you may share it.');
        closeDialog();
        void profile.send({captureId: one.id, details: {
            id, start, length, title: title.value, description: description.value, audience: audience.value,
            rights: rights.value,
        }});
    };
    const isSending = profile.isSending.value;
    return (
        <form ref={form} onSubmit={event => event.preventDefault()}>
            <div class="range">
                <Slider label="From" value={start} least={0} most={Math.min(one.seconds - 1, latestStart)}
                    change={next => cut({start: next})} />
                <Slider label="Length" value={length} least={1} most={Math.min(rest, longest)}
                    change={next => cut({length: next})} />
            </div>
            <Field label="Title" text={title} maxLength={longestTitle} />
            <label class="field">
                What happens in it
                <textarea rows={2} maxLength={240} autofocus value={description}
                    onInput={event => (description.value = event.currentTarget.value)} />
            </label>
            <AudienceField chosen={audience} />
            <Tick isOn={rights.value} change={isOn => (rights.value = isOn)}>
                I may share this video
                <small>Also what is heard in it, and whoever is seen.</small>
            </Tick>
            <footer>
                <Button kind="quiet" icon="external" act={() => openCapture(one)}>Watch the film</Button>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" type="submit" disabled={isSending} act={send}>
                    {isSending ? 'Another is on its way' : 'Add to profile'}
                </Button>
            </footer>
        </form>
    );
}

/// In place of the dialog that shows it.
function show(one: Capture, old?: VideoDetails) {
    prepareClose()();
    ask('Add to your profile', one.kind === 'screenshot' ? <PictureForm one={one} /> : <VideoForm one={one} old={old} />);
}

/// A film that ended before it began cannot be cut.
export const shareButton = (one: Capture) => (one.kind === 'screenshot' || one.seconds > 0) &&
    <Button icon="person" onClick={() => show(one)}>Add to profile…</Button>;

interface SendOnProps {
    title: string;
    film?: string;
    /// Opens the conversation with somebody.
    write: (handle: string) => void;
}

/// Of the film that has arrived, to whom the player was writing.
function SendOn({title, film, write}: SendOnProps) {
    const to = personOf.value.get(chosen.value);
    if (!film || !to || !clipTagOf.value[to.handle]) return null;
    const send = () => {
        profile.arrived.value = {title};                      // to be sent once
        isToSend.value = false;
        void sendClip(to.handle, {id: film, title, state: 'ready'});
        write(to.handle);
    };
    return (
        <div class="buttons">
            <Button kind="primary" icon="send" onClick={send}>Send it to {to.name}</Button>
        </div>
    );
}

function HowToSend() {
    const to = isToSend.value && personOf.value.get(chosen.value);
    return to ? (
        <p role="status" class="shared">
            Open a recording and add it to your profile, for only you. Then you can send it to {to.name}.
        </p>
    ) : null;
}

interface SharedProps extends Pick<SendOnProps, 'write'> {
    captures: Capture[];
}

/// How what was added last gets on.
export function Shared({captures, write}: SharedProps) {
    useEffect(() => watch(5, profile.lookAtVideo), []);
    const {video, isSending, refusal, arrived} = profile, now = video.value;
    if (!now) {
        return arrived.value ? (
            <div role="status" class="shared">
                “{arrived.value.title}” is on your profile.
                <SendOn {...arrived.value} write={write} />
            </div>
        ) : <HowToSend />;
    }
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
                <Button kind="quiet" act={profile.leaveVideo}>Leave it</Button>
            </div>
        </div>
    );
}
