import {useAnswer} from '../core/answer';
import type {Preview} from '../core/records';
import {Cover} from '../cover/cover';
import {Empty} from '../parts/controls';
import {Unshown, Waiting} from '../parts/unshown';
import {addressOf, PreviewButton, PreviewStanding, usePreview} from './preview-standing';
import {keyOf, lookAtPreviews, previews} from './previews';

function PreviewRow({preview}: {preview: Preview}) {
    const {title, target} = preview, now = usePreview(target);
    return (
        <li>
            <a href={`#${addressOf(target)}`}>
                <Cover id={keyOf(target)} title={title} category="Games" />
                <span>
                    {title}
                    <small>{target.version}</small>
                </span>
            </a>
            <div><PreviewStanding preview={preview} now={now} /></div>
            <span class="buttons" role="group" aria-label={`${title} ${target.version}`}>
                <PreviewButton preview={preview} now={now} kind="plain" />
            </span>
        </li>
    );
}

export function Previews() {
    const {refusal, look} = useAnswer(lookAtPreviews, []), all = previews.value;
    const refused = refusal.value && (
        <Unshown title={all ? undefined : 'The previews cannot be shown'} refusal={refusal} look={look} />
    );
    if (!all) return refused || <Waiting />;
    if (!all.length)
        return refused || (
            <Empty title="No previews yet">
                <p>Games to come that their makers let you try stand here. Your own are in “Your listings”.</p>
                <a class="button" href="#/marketplace/listings">Your listings</a>
            </Empty>
        );
    return (
        <section>
            <header class="sheet-head">
                <p>Games that are still being made, for you to try. Each has a place of its own beside your library.</p>
            </header>
            {refused}
            <ul class="market-rows previews">
                {all.map(one => <PreviewRow key={one.target.publicationId} preview={one} />)}
            </ul>
        </section>
    );
}
