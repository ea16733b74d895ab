import {signal} from '@preact/signals';
import {useAnswer} from '../core/answer';
import {privateAddress} from '../core/state';
import {Button} from '../parts/button';
import {ask, closeDialog, confirm, prepareClose} from '../parts/dialog';
import {Film} from '../parts/film';
import {Icon} from '../parts/icon';
import {askClips, type Clip} from './answers';
import {clipTagOf, conversationOf, personOf, sendClip, takeBack} from './talk';
import './clips.css';

interface ClipProps {
    clip: Clip;
    other: string;
    isMine: boolean;
}

/// Why it cannot be watched, which may change while it is.
function obstacle({title, state}: Clip, other: string) {
    if (state === 'gone') return 'This clip is not there any more.';
    if (state === 'coming') return `“${title}” is still on its way.`;
    if (clipTagOf.value[other] !== null) return '';
    const isFriend = personOf.value.get(other)?.relation === 'friend';
    return `“${title}” ${isFriend ? 'cannot be watched just now' : 'can be watched by friends only'}.`;
}

/// Whoever sent it can always take it back, also when the two are no friends any more.
function TakeBack({clip, other}: {clip: Clip; other: string}) {
    const askFirst = () => {
        const leave = prepareClose();
        confirm(`Take “${clip.title}” back?`, 'Nobody can watch it here any more.', 'Take it back',
            () => takeBack(other, clip).then(leave));
    };
    return <Button kind="danger" onClick={askFirst}>Take it back…</Button>;
}

function Watch({clip, other}: {clip: Clip; other: string}) {
    const posts = conversationOf.value.get(other)?.posts, now = posts?.find(post => post.clip?.id === clip.id)?.clip;
    const why = obstacle(now ?? clip, other);
    const address = privateAddress(clipTagOf.value[other]!, clip.id, 'message-clip/full');
    return why ? <p role="status">{why}</p> : <Film address={address} poster="" label={clip.title} />;
}

const show = ({clip, other, isMine}: ClipProps) => ask(clip.title, (
    <>
        <Watch clip={clip} other={other} />
        {isMine && <footer><TakeBack clip={clip} other={other} /></footer>}
    </>
));

/// A film in a message.
export function ClipOf(props: ClipProps) {
    const {clip, other, isMine} = props, why = obstacle(clip, other);
    if (why) {
        return (
            <>
                <p class="soft">{why}</p>
                {isMine && clip.state !== 'gone' && <TakeBack clip={clip} other={other} />}
            </>
        );
    }
    return (
        <button type="button" class="clip" disabled={!clipTagOf.value[other]} aria-label={`Watch “${clip.title}”`}
            onClick={() => show(props)}>
            <Icon name="play" />
            <span dir="auto">{clip.title}</span>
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
                {clips?.filter(({state}) => state !== 'gone').map(clip => (
                    <li key={clip.id}>
                        <span>{clip.title}</span>
                        {clip.state === 'coming' ? <small>Still on its way</small>
                            : <Button aria-label={`Send “${clip.title}”`} onClick={choose(clip)}>Send</Button>}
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
