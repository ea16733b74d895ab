import {signal} from '@preact/signals';
import {useAnswer} from '../core/answer';
import {account} from '../core/state';
import {Button} from '../parts/button';
import {ask, closeDialog, confirm, prepareClose} from '../parts/dialog';
import {Film} from '../parts/film';
import {Icon} from '../parts/icon';
import {askClips, type Clip} from './answers';
import {clipTagOf, sendClip, takeBack} from './talk';
import './clips.css';

interface ClipProps {
    clip: Clip;
    other: string;
    isMine: boolean;
}

function show({clip, other, isMine}: ClipProps) {
    const tag = clipTagOf.value[other], key = account.value!.accountKey;
    const remove = () => {
        const leave = prepareClose();
        confirm(`Take “${clip.title}” back?`, 'Nobody can watch it here any more.', 'Take it back',
            () => takeBack(other, clip).then(leave));
    };
    ask(clip.title, (
        <>
            <Film address={`raradu-private://localhost/${tag}/${key}/${clip.id}/message-clip/full`} poster=""
                label={clip.title} />
            {isMine && <footer><Button kind="danger" onClick={remove}>Take it back…</Button></footer>}
        </>
    ));
}

/// A film in a message.
export function ClipOf(props: ClipProps) {
    const {clip: {title, state}, other} = props, tag = clipTagOf.value[other];
    if (state === 'gone') return <p class="soft">This clip is not there any more.</p>;
    if (state === 'coming') return <p class="soft">“{title}” is still on its way.</p>;
    if (tag === null) return <p class="soft">“{title}” can be watched by friends only.</p>;
    return (
        <button type="button" class="clip" disabled={!tag} aria-label={`Watch “${title}”`} onClick={() => show(props)}>
            <Icon name="play" />
            <span>{title}</span>
        </button>
    );
}

/// Where the player adds a film to his profile, if this window has such a place.
export const adding = signal<(() => void) | null>(null);

const howToAdd = 'Recordings are added in the overlay, under Captures. They can be for only you.';

function Choice({to}: {to: string}) {
    const {answer, refusal, look} = useAnswer(() => askClips(to), [to]), clips = answer.value;
    if (refusal.value) return <p role="alert">{refusal} <Button act={look}>Try again</Button></p>;
    const choose = (clip: Clip) => () => {
        closeDialog();
        void sendClip(to, clip);
    };
    const add = adding.value && (() => {
        closeDialog();
        adding.value!();
    });
    return (
        <>
            <ul class="clips">
                {clips?.map(clip => (
                    <li key={clip.id}>
                        <span>{clip.title}</span>
                        {clip.state === 'ready'
                            ? <Button aria-label={`Send “${clip.title}”`} onClick={choose(clip)}>Send</Button>
                            : <small>Still on its way</small>}
                    </li>
                ))}
            </ul>
            {clips && (
                <p class="soft">
                    {clips.length ? 'These are the films of your profile.' : 'The films of your profile appear here.'}
                    {!add && ` ${howToAdd}`}
                </p>
            )}
            {add && <footer><Button onClick={add}>Choose a recording…</Button></footer>}
        </>
    );
}

/// Where the service shares clips.
export const ShareClip = ({to, name}: {to: string; name: string}) => !!clipTagOf.value[to] && (
    <Button kind="quiet" icon="plus" aria-label="Share a clip"
        onClick={() => ask(`Share a clip with ${name}`, <Choice to={to} />)} />
);
