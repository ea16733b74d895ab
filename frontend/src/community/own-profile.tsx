import type {ComponentChildren} from 'preact';
import {useEffect} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import {invoke, listen} from '../core/api';
import type {Audience, ProfileItem} from '../core/records';
import {account, privateAddress} from '../core/state';
import * as profile from '../library/own-profile';
import {Button} from '../parts/button';
import {Row} from '../parts/controls';
import {ask, confirm, prepareClose} from '../parts/dialog';
import {Film} from '../parts/film';
import {Medium} from '../parts/medium';
import {tell} from '../parts/toast';
import {Picture} from '../captures/captures';

const save = (word: string, item: Parameters<typeof invoke<'save_profile_media_copy'>>[1]['item']) => {
    const act = async () => tell(`${await invoke('save_profile_media_copy', {item})} is in your Downloads folder.`);
    return <Button icon="downloads" act={act}>{word}</Button>;
};

function SmallPicture({id}: ProfileItem) {
    const {answer} = useAnswer(() => profile.ownPicture(id, 'thumbnail'), [id]);
    return <Medium kind="image" preview={answer.value} />;
}

const seenBy: Record<Audience, string> = {public: '', friends: 'For friends', private: 'Only for you'};

interface TileProps {
    one: ProfileItem;
    small: ComponentChildren;
    large: ComponentChildren;
    /// What can be done with it besides.
    more?: ComponentChildren;
    remove: () => Promise<unknown>;
}

function Tile({one: {title, audience}, small, large, more, remove}: TileProps) {
    const takeOff = () => {
        const leave = prepareClose();
        confirm(`Take “${title}” off your profile?`, 'Nobody sees it there any more.', 'Take it off',
            () => remove().then(leave));
    };
    const show = () => ask(title, (
        <div class="large-capture">
            {large}
            <footer>
                <Button kind="danger" icon="trash" onClick={takeOff}>Take off the profile…</Button>
                {more}
            </footer>
        </div>
    ));
    return (
        <li>
            <button type="button" onClick={show}>
                {small}
                {title}
                <small>{seenBy[audience]}</small>
            </button>
        </li>
    );
}

/// What others see of the player's pictures and films, as far as it is for them.
export function OwnProfile({title = 'On your profile'}) {
    const {answer, refusal, look} = useAnswer(profile.ownProfile, []);
    useEffect(() => listen('tolvu-native-account', look), []);    // films have new addresses then
    // The overlay adds to it while the page shows.
    useEffect(() => {
        addEventListener('focus', look);
        return () => removeEventListener('focus', look);
    }, []);
    const accountKey = account.value?.accountKey ?? '';
    const refused = refusal.value && (
        <Row label={<span role="alert">{refusal}</span>}>
            <Button act={look}>Try again</Button>
        </Row>
    );
    if (!answer.value?.images.length && !answer.value?.films.length) return refused || null;
    const {profile: name, images, films, sessionTag} = answer.value;
    const remove = (...what: Parameters<typeof profile.remove>) => () => profile.remove(...what).then(look);
    const address = (id: string) => privateAddress(sessionTag, id, 'profile/full');
    return (
        <section>
            <h2>
                {title}
                {images.length > 0 && save('Save the pictures', {kind: 'images', profile: name, accountKey})}
            </h2>
            {refused}
            <ul class="drafts">
                {images.map(one => (
                    <Tile key={one.id} one={one} small={<SmallPicture {...one} />}
                        large={<Picture ask={() => profile.ownPicture(one.id)} />}
                        remove={remove('profile-gallery', one.id)} />
                ))}
                {films.map(one => (
                    <Tile key={one.id} one={one} small={<Medium kind="video" />}
                        large={<Film address={address(one.id)} poster="" label={one.title} />}
                        more={save('Save a copy', {kind: 'video', id: one.id, accountKey})}
                        remove={remove('profile-videos', one.id)} />
                ))}
            </ul>
        </section>
    );
}
