import {useAnswer} from '../core/answer';
import type {Preview} from '../core/records';
import {place2} from '../core/route';
import {joined, path} from '../core/words';
import {Backdrop} from '../cover/backdrop';
import {Cover} from '../cover/cover';
import '../game-parts/game-head.css';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {Menu} from '../parts/menu';
import {Unshown, Waiting} from '../parts/unshown';
import {askForSaves} from './preview-saves';
import {PreviewButton, PreviewStanding, usePreview} from './preview-standing';
import {backups, check, keyOf, lookAtPreviews, previewOf, previews, repair} from './previews';
import './marketplace.css';

/// What is done now and then with one that is installed.
function More({preview: {title, target}}: {preview: Preview}) {
    return (
        <Menu label="More" icon="more" kind="plain">
            <Button onClick={() => askForSaves({title, target})}>Copy saves from…</Button>
            <Button act={() => check(target)}>Check its files</Button>
            <Button act={() => repair(target)}>Repair</Button>
        </Menu>
    );
}

function Shown({preview}: {preview: Preview}) {
    const {title, instructions, target} = preview, {version, architecture, originalDataRequired} = target;
    const now = usePreview(target), drawn = {id: keyOf(target), title, category: 'Games'};
    const folder = backups.value[target.publicationId];
    return (
        <div class="page">
            <header class="game-head">
                <Backdrop {...drawn} />
                <Cover {...drawn} />
                <div>
                    <small>{joined(' · ', 'Private preview', version, architecture)}</small>
                    <h1 class={title.length > 40 ? 'long' : ''}>{title}</h1>
                    <div class="buttons">
                        <PreviewButton preview={preview} now={now} />
                        {(now.status === 'installed' || now.status === 'damaged') && <More preview={preview} />}
                    </div>
                    <div class="game-standing"><PreviewStanding preview={preview} now={now} /></div>
                </div>
            </header>
            {folder && (
                <p class="soft told">What had changed in it was put aside, and lies in <code>{path(folder)}</code></p>
            )}
            {(instructions || originalDataRequired) && (
                <section>
                    <h2>From its makers</h2>
                    {originalDataRequired && <p>It needs files of a game that you own.</p>}
                    <p class="told">{instructions}</p>
                </section>
            )}
        </div>
    );
}

export function PreviewPage() {
    const {refusal, look} = useAnswer(lookAtPreviews, []), preview = previewOf(place2.value);
    if (preview) return <Shown key={place2.value} preview={preview} />;
    if (refusal.value) return <Unshown title="This preview cannot be shown" refusal={refusal} look={look} />;
    if (!previews.value) return <Waiting />;
    return (
        <Empty title="This preview is not offered any more">
            <a class="button" href="#/marketplace">All previews</a>
        </Empty>
    );
}
