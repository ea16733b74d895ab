import {useSignal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import {invoke} from '../core/api';
import {queue} from '../core/queue';
import type {Preview, PreviewSave, SaveSource} from '../core/records';
import {count, joined, path, size} from '../core/words';
import {Button} from '../parts/button';
import {Select, Tick} from '../parts/controls';
import {ask, closeDialog, prepareClose} from '../parts/dialog';
import {tell} from '../parts/toast';
import {copySaves, endWork} from './previews';

type Asked = Pick<Preview, 'title' | 'target'>;

/// Why one cannot come along.
const reasons: Record<PreviewSave['state'], string> = {
    ready: '', existing: 'this version has one there', blocked: 'its place cannot be used',
    packaged: 'comes with this version',
};

/// The core looks at one version at a time. Whoever chooses another meanwhile waits for both.
const inTurn = queue();

function Saves({title, target, source}: Asked & {source: string}) {
    const left = useSignal<string[]>([]), isHere = useRef(true), isCopying = useRef(false);
    const {answer, refusal} = useAnswer(
        () => inTurn(() => invoke('marketplace_preview_save_plan', {target, source})), []);
    const chosen = (answer.value ?? []).filter(({state, path}) => state === 'ready' && !left.value.includes(path));
    const take = (file: string) => (isOn: boolean) =>
        (left.value = isOn ? left.value.filter(one => one !== file) : [...left.value, file]);
    const copy = async () => {
        const leave = prepareClose();
        isCopying.current = true;
        try {
            const {copied, kept} = await copySaves(target, source, chosen).finally(() => (isCopying.current = false));
            leave();
            tell(joined(' ', `${count(copied, 'save')} copied to ${title} ${target.version}.`,
                kept > 0 && `${count(kept, 'save')} had a place there already, and stayed.`));
        } catch (refused) {
            if (isHere.current) throw refused;
        }
    };
    /// Whoever leaves ends the copying, and needs no word of that.
    useEffect(() => () => {
        isHere.current = false;
        if (isCopying.current) endWork(target).catch(() => {});
    }, []);
    return (
        <>
            {refusal.value ? <p role="alert" class="reason">{refusal}</p>
                : !answer.value ? <p role="status">Looking for saves…</p>
                : !answer.value.length && <p>This version has no saves.</p>}
            <div class="save-plan">
                {answer.value?.map(({path: file, bytes, state}) => (
                    <Tick key={file} isOn={state === 'ready' && !left.value.includes(file)} change={take(file)}
                        isFixed={state !== 'ready'}>
                        {path(file)} <small>{joined(' · ', size(bytes), reasons[state])}</small>
                    </Tick>
                ))}
            </div>
            <footer>
                <Button onClick={closeDialog}>Cancel</Button>
                <Button kind="primary" disabled={!chosen.length} act={copy}>
                    {chosen.length ? `Copy ${count(chosen.length, 'save')}` : 'Copy'}
                </Button>
            </footer>
        </>
    );
}

function Choice({sources, ...one}: Asked & {sources: SaveSource[]}) {
    const source = useSignal(sources[0].publicationId);
    return (
        <>
            {sources.length > 1 ? (
                <label class="field">
                    From version
                    <Select label="From version" value={source.value} change={id => (source.value = id)}
                        options={sources.map(({publicationId, version}) => [publicationId, version] as const)} />
                </label>
            ) : <p>From version {sources[0].version}. The saves there stay as they are.</p>}
            <Saves key={source.value} {...one} source={source.value} />
        </>
    );
}

function Sources(one: Asked) {
    const {answer, refusal} = useAnswer(() => invoke('marketplace_preview_save_sources', {target: one.target}), []);
    if (answer.value?.length) return <Choice {...one} sources={answer.value} />;
    return (
        <>
            <p role={refusal.value ? 'alert' : 'status'}>
                {refusal.value || (answer.value ? 'No earlier version of it is installed on this PC.'
                    : 'Looking for earlier versions…')}
            </p>
            <footer><Button autofocus onClick={closeDialog}>Close</Button></footer>
        </>
    );
}

/// Carries saves over from an earlier preview of the same game.
export const askForSaves = (one: Asked) => ask(`Copy saves to version ${one.target.version}`, <Sources {...one} />);
