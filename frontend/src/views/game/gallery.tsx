import {useSignal} from '@preact/signals';
import {useEffect, useLayoutEffect, useRef} from 'preact/hooks';
import {mediaSource} from '../../core/api';
import {keepEqual} from '../../core/equal';
import {nextFrame} from '../../core/keyboard';
import type {MediaPage} from '../../core/records';
import {isOffline} from '../../core/state';
import {joined, position, size} from '../../core/words';
import type {Game} from '../../library/games';
import {
    addressOf, copies, coverFor, itemsOf, keep, latestPages, lookAt, lookAtKept, pageOf, pictureFor, removeCopy,
    smallPictureFor, stopKeeping, type Shown,
} from '../../library/media';
import {Button} from '../../parts/button';
import {Progress} from '../../parts/controls';
import {isFilled, numberOfShown} from '../../parts/dialog';
import {Film, playOrPause} from '../../parts/film';
import {Icon} from '../../parts/icon';
import {Refusal} from '../../parts/refusal';
import './gallery.css';

/// What each game's gallery had when it was last seen: its page need not wait for it again.
const seen = new Map<string, MediaPage[]>();
const patience = 300;

/// The pages of a game's gallery, or null as long as they may come at any moment, and why no newer ones came. One that
/// comes later opens its room slowly.
export function useGallery({id, project}: Game) {
    const pages = useSignal<MediaPage[] | null>(seen.get(id) ?? (project ? null : [])), refusal = useSignal('');
    useEffect(() => {
        if (!project) return;
        const show = (latest: MediaPage[]) => {
            seen.set(id, latest);
            pages.value = keepEqual(pages.peek(), latest);
            refusal.value = '';
        };
        /// A saved page stands in for one that does not come. So what is refused is not to be shown any more.
        const tell = ({message}: Error) => {
            seen.delete(id);
            refusal.value = message;
            pages.value = [];
        };
        const goOn = setTimeout(() => (pages.value ??= []), patience);
        latestPages(id, () => pages.peek() ?? []).then(show, tell);
        return () => clearTimeout(goOn);
    }, [id, isOffline.value]);
    const more = async () => {
        const after = pages.peek()!.at(-1)!.nextCursor!, next = await pageOf(id, after), known = pages.peek()!;
        if (known.at(-1)?.nextCursor === after) seen.set(id, pages.value = [...known, next]);
    };
    return {pages: pages.value, refusal: refusal.value, more};
}

function isKept({file}: Shown) {
    const copy = copies.value.get(file.sha256);
    return copy?.kept && copy.complete;
}

const pictureAt = (hash: string) => mediaSource(addressOf(hash));

/// Before a picture that did not come is asked for again, in milliseconds.
const rest = 15_000;

/// The first is shown large, and so from its own file.
function Tile({item, isLarge, open}: {item: Shown; isLarge: boolean; open: () => void}) {
    const small = smallPictureFor(item), cover = coverFor(item);
    const shown = useSignal(isLarge ? pictureFor(item).sha256 : small);
    const miss = () => {
        const isSmall = shown.value === small;
        shown.value = isSmall ? '' : small;
        if (isSmall) setTimeout(() => (shown.value = small), rest);
    };
    return (
        <li>
            <button type="button" class={`tile ${cover && 'covered'}`} onClick={open}
                aria-label={joined(': ', item.kind === 'video' ? 'Video' : 'Picture', item.caption)}>
                {shown.value && (
                    <img src={pictureAt(shown.value)} alt="" loading="lazy" decoding="async" draggable={false}
                        onError={miss} />
                )}
                {item.kind === 'video' && <span><Icon name="play" />{position(item.file.metadata.duration ?? 0)}</span>}
                {cover && <strong>{cover}</strong>}
                {isKept(item) && <em data-hint="Kept offline"><Icon name="check" /></em>}
            </button>
        </li>
    );
}

/// Keeps what is shown, and tells how far that is. Each button is one of its own, as "Keep offline" is still busy while
/// there is a "Stop". What a killed launcher kept in part has its room until it is removed.
function Copy({item, gallery}: {item: Shown; gallery: Shown[]}) {
    const copy = copies.value.get(item.file.sha256);
    if (copy?.downloading) {
        return (
            <>
                <Progress share={copy.cachedBytes / copy.sizeBytes} label={`Keeping ${item.caption}`} />
                <Button key="stop" icon="stop" act={() => stopKeeping(item)}>Stop</Button>
            </>
        );
    }
    const remove = <Button key="remove" icon="trash" act={() => removeCopy(item, gallery)}>Remove</Button>;
    if (isKept(item)) return <><small class="good">Kept offline</small>{remove}</>;
    return (
        <>
            {copy?.kept && remove}
            <Button key="keep" icon="downloads" title={size(item.file.sizeBytes)} act={() => keep(item)}>
                Keep offline
            </Button>
        </>
    );
}

const FilmOf = ({item}: {item: Shown}) => (
    <Film address={addressOf(item.file.sha256)} poster={addressOf(pictureFor(item).sha256)} label={item.caption}
        tracks={item.tracks.map(({file, ...track}) => ({...track, address: addressOf(file.sha256)}))}
        warning={copies.value.get(item.file.sha256)?.transport.warning} />
);

/// The small picture stands there until the whole one has come.
function Picture({item}: {item: Shown}) {
    const {sha256} = item.file, hasFailed = useSignal(false), hasSmall = useSignal(true);
    return (
        <>
            {hasSmall.value && (
                <img src={pictureAt(smallPictureFor(item))} alt="" onError={() => (hasSmall.value = false)} />
            )}
            {hasFailed.value ? (
                <p role="alert">
                    {copies.value.get(sha256)?.transport.warning}
                    <Button onClick={() => (hasFailed.value = false)}>Try again</Button>
                </p>
            ) : (
                <img src={pictureAt(sha256)} alt={item.caption} onError={() => (hasFailed.value = true)} />
            )}
        </>
    );
}

interface LargeViewProps {
    items: Shown[];
    item: Shown;
    show: (item: Shown) => void;
    close: () => void;
}

/// One item as large as the window allows. The arrow keys lead to the others, also when the button that had the focus
/// is gone.
function LargeView({items, item, show, close}: LargeViewProps) {
    const frame = useRef<HTMLDialogElement>(null), {width = 16, height = 9} = item.file.metadata;
    const at = items.findIndex(({id}) => id === item.id);      // it may stand elsewhere by now, or nowhere
    const film = () => frame.current!.querySelector('video');
    useLayoutEffect(() => {
        frame.current!.showModal();
        film()?.focus();
        isFilled.value = true;
        return () => void (isFilled.value = false);
    }, []);
    useEffect(() => void lookAt(item), [item.file.sha256]);
    const turn = (by: number) => () => items[at + by] && show(items[at + by]);
    const pressed = (event: KeyboardEvent) => {
        if (event.target instanceof HTMLVideoElement) return;
        if (event.key === 'ArrowLeft') turn(-1)();
        if (event.key === 'ArrowRight') turn(1)();
        if (event.key === ' ' && film() && !(event.target as Element).closest('button')) playOrPause(film()!);
    };
    useEffect(() => {
        addEventListener('keydown', pressed);
        return () => removeEventListener('keydown', pressed);
    });
    return (
        <dialog ref={frame} class="large-view" aria-label={item.caption} tabIndex={-1} autofocus onClose={close}
            onClick={event => event.target === event.currentTarget && event.currentTarget.close()}>
            <Button kind="quiet" icon="back" aria-label="Previous" disabled={at < 1} onClick={turn(-1)} />
            <figure key={item.id} style={{'--shape': width / height}}>
                {item.kind === 'video' ? <FilmOf item={item} /> : <Picture item={item} />}
            </figure>
            <Button kind="quiet" icon="forward" aria-label="Next" disabled={at === items.length - 1}
                onClick={turn(1)} />
            <Button kind="quiet" icon="close" aria-label="Close" onClick={() => frame.current!.close()} />
            <footer>
                <div>
                    <strong>{item.caption}</strong>
                    <small>
                        <a href={item.sourceUrl}>{item.credit}</a>
                        {item.creator !== item.credit && `, published by ${item.creator}`}
                    </small>
                </div>
                <Copy key={item.id} item={item} gallery={items} />
            </footer>
            {!numberOfShown.value && <Refusal leave={() => frame.current!.close()} />}
        </dialog>
    );
}

/// What there is to see of a game: the first item large, the others beside it.
export function Gallery({pages, refusal, more}: {pages: MediaPage[]; refusal: string; more: () => Promise<void>}) {
    const items = itemsOf(pages), opened = useSignal<Shown | null>(null), list = useRef<HTMLUListElement>(null);
    const warning = refusal || pages.find(page => page.transport.warning)?.transport.warning;
    useEffect(() => void lookAtKept(items).catch(() => {}), [pages]);
    if (!items.length) return refusal && <p class="soft">{refusal}</p>;
    const showMore = async () => {
        await more();
        await nextFrame();
        list.current?.querySelectorAll<HTMLElement>('.tile')[items.length]?.focus();
    };
    return (
        <section class="gallery" aria-label="Pictures and videos">
            <ul ref={list}>
                {items.map((item, at) => (
                    <Tile key={item.id} item={item} isLarge={at === 0} open={() => (opened.value = item)} />
                ))}
                {pages.at(-1)?.nextCursor && <li class="more"><Button act={showMore}>Show more</Button></li>}
            </ul>
            {warning && <small>{warning} This is what was seen last.</small>}
            {opened.value && (
                <LargeView items={items} item={opened.value} show={item => (opened.value = item)}
                    close={() => (opened.value = null)} />
            )}
        </section>
    );
}
