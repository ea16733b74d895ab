import {useSignal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import type {Refusal} from '../core/api';
import {path} from '../core/route';
import {joined, size} from '../core/words';
import {isForRequests} from '../parts/advice';
import {Button} from '../parts/button';
import {Progress, Row} from '../parts/controls';
import {Menu} from '../parts/menu';
import {tell} from '../parts/toast';
import {
    buildsOf, chooseZip, chosen, faults, finish, forgetZip, publishZip, stopSending, takeBack, underWay, type Build,
    type Of,
} from './builds';
import {editor} from './listings';

/// Does something that takes a while, and tells whoever went elsewhere how it ended. Here its row does.
const telling = ({title, target}: Of, version: string, act: () => Promise<boolean>) => async () => {
    const isSeen = () => path.peek() === `/listing/${target.listingId}/builds`, before = faults.peek();
    try {
        if (await act() && !isSeen()) tell(`${title} ${version} is published.`);
    } catch (refusal) {
        if (!isSeen() || faults.peek() === before || isForRequests(refusal as Refusal)) throw refusal;
    }
};

/// The package that the player chose, until it is announced.
function Chosen({of, look}: {of: Of; look: () => Promise<void>}) {
    const {selection: {file}} = chosen.value!, version = useSignal(''), field = useRef<HTMLInputElement>(null);
    useLayoutEffect(() => field.current!.focus(), []);
    const send = telling(of, version.value, () => publishZip(of, version.value.trim()).finally(look));
    return (
        <li>
            <div>
                {file.name}
                <small>{size(file.sizeBytes)}</small>
            </div>
            <form class="buttons" onSubmit={event => event.preventDefault()}>
                <input ref={field} type="text" aria-label="Version" placeholder="Version" maxLength={80} value={version}
                    onInput={event => (version.value = event.currentTarget.value)} />
                <Button kind="primary" icon="send" type="submit" disabled={!version.value.trim()} act={send}>
                    Send and publish
                </Button>
                <Button kind="quiet" icon="close" aria-label="Do not send" act={forgetZip} />
            </form>
        </li>
    );
}

const steps = {checking: 'Being checked', publishing: 'Being published'};

/// What happens to a build now, and how far that is. All may be sent before it has arrived.
function standing({phase, done, total}: NonNullable<typeof underWay.value>): [text: string, share?: number] {
    if (phase !== 'sending') return [`${steps[phase]}…`];
    return done < total ? [`Sending: ${size(done)} of ${size(total)}`, done / total] : ['Arriving…'];
}

const states: Record<string, [text: string, tone?: string]> = {
    'upload-pending': ['Not ready yet.', 'news'], 'build-submitted': ['Arrived. Nobody sees it yet.'],
    'preview-published': ['Published: it stands in “Previews”.', 'good'], 'preview-unpublished': ['Taken back.'],
};

interface BuildProps {
    build: Build;
    of: Of;
    look: () => Promise<void>;
}

const wayOf = ({buildId}: Build) => (underWay.value?.buildId === buildId ? underWay.value : null);

function BuildButtons({build, of, look}: BuildProps) {
    const {buildId, version, state, publicationId} = build, way = wayOf(build);
    if (way) return way.phase === 'sending' && <Button key="stop" icon="close" act={stopSending}>Cancel</Button>;
    if (publicationId)
        return (
            <>
                <a class="button" href={`#/preview/${publicationId}`}>Open</a>
                <Menu label={`More for ${version}`} icon="more">
                    <Button act={() => takeBack(of, build).finally(look)}>Take it back</Button>
                </Menu>
            </>
        );
    return !faults.value[buildId]?.isFinal && (
        <Button key="publish" icon="send" disabled={!!underWay.value}
            act={telling(of, version, () => finish(of, build).finally(look))}>
            {state === 'upload-pending' ? 'Go on' : 'Publish'}
        </Button>
    );
}

function BuildRow(props: BuildProps) {
    const {buildId, version, state, architecture, launchPath, publicationId} = props.build, way = wayOf(props.build);
    const fault = publicationId ? null : faults.value[buildId], [now, share] = way ? standing(way) : [''];
    const [text, tone] = fault ? [joined(' ', fault.text, fault.isFinal && 'Choose another ZIP.'), 'reason']
        : states[state] ?? [state.replaceAll('-', ' ')];
    return (
        <li>
            <div>
                {version}
                {way && <Progress share={share} label={now} />}
                <small>{now || joined(' · ', launchPath ?? '', architecture ?? '')}</small>
            </div>
            {!way && <small class={tone} role={fault ? 'alert' : undefined}>{text}</small>}
            <div class="buttons"><BuildButtons {...props} /></div>
        </li>
    );
}

export function ListingBuilds() {
    const {listingId, draft} = editor.value!, {title} = draft.base.form.document;
    const {answer, refusal, look} = useAnswer(() => buildsOf(listingId!), [listingId, underWay.value?.buildId]);
    if (refusal.value)
        return <Row label={<span role="alert">{refusal}</span>}><Button act={look}>Try again</Button></Row>;
    if (!answer.value) return null;
    const {target, canReserve, builds} = answer.value, of = {title, target}, now = chosen.value;
    const isWaiting = now && !now.buildId && now.target.listingId === listingId;
    return (
        <section>
            <header class="sheet-head">
                <p>
                    A build is a ZIP with a Windows program in it. Once it is published, those who may try it find it in
                    “Previews”.
                </p>
                {canReserve && !isWaiting && (
                    <Button kind={builds.length ? 'plain' : 'primary'} icon="plus" disabled={!!underWay.value}
                        act={() => chooseZip(target)}>
                        Choose a ZIP…
                    </Button>
                )}
            </header>
            <ul class="market-rows">
                {isWaiting && <Chosen key={now.selection.id} of={of} look={look} />}
                {builds.map(one => <BuildRow key={one.buildId} build={one} of={of} look={look} />)}
            </ul>
        </section>
    );
}
