// The pictures that people and creators choose for their pages.
import {useEffect} from 'preact/hooks';
import {invoke, type Refusal} from '../core/api';
import {received, text} from '../core/received';
import {ownedByPlayer} from '../core/state';
import {Button} from '../parts/button';
import {isGone, type Item} from './items';
import './pictures.css';

type Kind = 'avatar' | 'logo' | 'banner';

/// By page and kind, kept outside the pages; empty where there is none.
const pictures = ownedByPlayer<Record<string, string>>({});
const nameOf = ({id}: Item, kind: Kind) => `${kind} ${id}`;

export const pictureOf = (item: Item, kind: Kind) => pictures.value[nameOf(item, kind)] ?? '';

/// Its address, unless it cannot be drawn.
const drawable = (address: string) =>
    Object.assign(new Image(), {src: address}).decode().then(() => address, () => '');

async function look(item: Item, kind: Kind) {
    const {id} = item;
    const asked = kind === 'avatar' ? invoke('hub_request', {action: 'avatar', data: {handle: id}})
        : invoke('creator_request', {action: 'media', data: {id, kind}});
    const address = await asked.then(answer => drawable(received<{dataUrl: string}>(answer, {dataUrl: text}).dataUrl),
        (refusal: Refusal) => {
            if (isGone(refusal)) return '';
            throw refusal;
        });
    pictures.value = {...pictures.value, [nameOf(item, kind)]: address};
}

/// Nothing happens when the player cancels.
async function choose(item: Item, kind: Kind) {
    const isAvatar = kind === 'avatar', {id} = item;
    const image = await invoke(isAvatar ? 'choose_profile_avatar' : 'choose_creator_image');
    if (!image) return;
    await (isAvatar ? invoke('hub_request', {action: 'avatar', data: {image}})
        : invoke('creator_request', {action: 'media-upload', data: {id, kind, image}}));
    await look(item, kind);
}

async function remove(item: Item) {
    await invoke('hub_request', {action: 'avatar', data: {remove: true}});
    await look(item, 'avatar');
}

/// Asks for it now. Who has none, or whose does not come, is shown without.
export function usePicture(item: Item, kind: Kind) {
    useEffect(() => void look(item, kind).catch(() => {}), [item.id, kind]);
    return pictureOf(item, kind);
}

const words: Record<Kind, string> = {avatar: 'picture', logo: 'logo', banner: 'banner'};

/// Where the player gives a page of their own another one.
export function ChoosePicture({item, kind}: {item: Item; kind: Kind}) {
    const isThere = !!pictureOf(item, kind);
    return (
        <>
            <Button icon="picture" act={() => choose(item, kind)}>
                {isThere ? `Another ${words[kind]}…` : `Choose a ${words[kind]}…`}
            </Button>
            {isThere && kind === 'avatar' && <Button kind="quiet" act={() => remove(item)}>Remove it</Button>}
        </>
    );
}

/// Above a creator's page.
export function CreatorPictures({item}: {item: Item}) {
    const banner = usePicture(item, 'banner'), logo = usePicture(item, 'logo');
    return (
        <div class="creator-pictures">
            {banner && <img class="banner" src={banner} alt="" />}
            {logo && <img class="logo" src={logo} alt="" />}
            {item.mine && (
                <div class="buttons">
                    <ChoosePicture item={item} kind="banner" />
                    <ChoosePicture item={item} kind="logo" />
                </div>
            )}
        </div>
    );
}
