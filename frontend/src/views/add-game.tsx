import {useSignal} from '@preact/signals';
import {invoke} from '../core/api';
import {go, prepareTurn} from '../core/route';
import {refresh} from '../core/state';
import {Button} from '../parts/button';
import {Field} from '../parts/controls';
import {ask, closeDialog, prepareClose} from '../parts/dialog';

function AddGame() {
    const title = useSignal('');
    const choose = async () => {
        const leave = prepareClose(), turn = prepareTurn();
        const entry = await invoke('import_executable', {title: title.value});
        if (!entry) return;
        await refresh();
        leave();
        turn(() => go(`/game/${entry.gameId}`));
    };
    return (
        <>
            <p>For a Windows game that the catalogue does not install. You choose its .exe file.</p>
            <Field label="Title" text={title} maxLength={120} autofocus />
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" act={choose}>Choose its .exe…</Button>
            </footer>
        </>
    );
}

export const addGame = () => ask('Add a game', <AddGame />);
