import {useSignal} from '@preact/signals';
import {invoke} from '../core/api';
import type {WebGame} from '../core/records';
import {go, page, prepareTurn} from '../core/route';
import {Button} from '../parts/button';
import {Field, Select, Tick} from '../parts/controls';
import {ask, closeDialog, prepareClose} from '../parts/dialog';
import {tell} from '../parts/toast';

const categories = ['WebGPU / 3D', 'Cloud Gaming', 'Emulator / Retro', 'Indie Web'] as const;

function PinForm({old}: {old: Partial<WebGame>}) {
    const title = useSignal(old.title ?? ''), url = useSignal(old.url ?? '');
    const category = useSignal(old.category ?? categories[0]), allowCrossOrigin = useSignal(!!old.allowCrossOrigin);
    const save = async () => {
        const leave = prepareClose();
        const pinned = await invoke('web_gaming_pin_game', {
            id: old.id, title: title.value, url: url.value, category: category.value,
            allowCrossOrigin: allowCrossOrigin.value,
        });
        leave();
        if (!old.id) tell(`${pinned.title} is in your library.`);
    };
    return (
        <form onSubmit={event => event.preventDefault()}>
            <Field label="Address" text={url} maxLength={1024} autofocus={!old.url} />
            <Field label="Title" text={title} maxLength={120} autofocus={!!old.url} placeholder="The site’s name" />
            <label class="field">
                What it is
                <Select value={category.value} change={chosen => (category.value = chosen)}
                    options={categories.map(one => [one, one] as const)} />
            </label>
            <Tick isOn={allowCrossOrigin.value} change={isOn => (allowCrossOrigin.value = isOn)}>
                It may lead to other sites
                <small>Some games need it to sign you in. Else they stay on their own.</small>
            </Tick>
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" type="submit" act={save}>{old.id ? 'Save' : 'Pin'}</Button>
            </footer>
        </form>
    );
}

/// Pins a web game, or changes a pinned one.
export const pinWebGame = (old: Partial<WebGame>) =>
    ask(old.id ? 'Change the web game' : 'Pin a web game', <PinForm old={old} />);

function UnpinForm({game}: {game: WebGame}) {
    const clearSiteData = useSignal(false);
    const remove = async () => {
        const leave = prepareClose(), turn = prepareTurn();
        const isHere = page.peek() === `/game/${game.id}`;
        await invoke('web_gaming_remove_game', {gameId: game.id, clearSiteData: clearSiteData.value});
        leave();
        if (isHere) turn(() => go('/web-games'));
    };
    return (
        <>
            <p>It leaves your library too.</p>
            <Tick isOn={clearSiteData.value} change={isOn => (clearSiteData.value = isOn)}>
                Delete what it saved
                <small>Sign-ins and scores on this PC. Else they are there when you pin it again.</small>
            </Tick>
            <footer>
                <Button autofocus onClick={closeDialog}>Cancel</Button>
                <Button kind="danger" act={remove}>Unpin</Button>
            </footer>
        </>
    );
}

export const unpin = (game: WebGame) => ask(`Unpin ${game.title}?`, <UnpinForm game={game} />);
