import type {TargetedInputEvent} from 'preact';
import {useSignal} from '@preact/signals';
import {useLayoutEffect, useRef} from 'preact/hooks';
import type {ListingForm} from '../core/records';
import {goInstead, path} from '../core/route';
import {clock, joined} from '../core/words';
import {GameField} from '../game-parts/game-field';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {Select, Setting, Switch, Tick} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {
    dropText, editor, isChanged, keepRefusal, keepText, keptAt, lookAgain, nameOf, saveListing, write, type Editor,
} from './listings';
import {checkAgain, isLost, openSave, settleRequests} from './requests';
import {RequestButtons} from './your-requests';
import './listing-text.css';

type Document = ListingForm['document'];

const changeDocument = (members: Partial<Document>) => {
    const {form} = editor.peek()!.draft;
    write({...form, document: {...form.document, ...members}});
};
const changeData = (members: Partial<Document['originalData']>) =>
    changeDocument({originalData: {...editor.peek()!.draft.form.document.originalData, ...members}});
const changeEvidence = (members: Partial<ListingForm['evidence']>) => {
    const {form} = editor.peek()!.draft;
    write({...form, evidence: {...form.evidence, ...members}});
};

interface WordsProps {
    label: string;
    value: string;
    change: (text: string) => void;
    hint?: string;
    rows?: number;
    limit?: number;
}

function Words({label, value, change, hint, rows, limit = rows ? 8000 : 200}: WordsProps) {
    const shared = {
        value, maxLength: limit, placeholder: hint,
        onInput: ({currentTarget}: TargetedInputEvent<HTMLInputElement & HTMLTextAreaElement>) =>
            change(currentTarget.value),
    };
    return (
        <label class="field">
            {label}
            {rows ? <textarea rows={rows} {...shared} /> : <input type="text" {...shared} />}
        </label>
    );
}

const kinds = [['game', 'A game'], ['mod', 'A mod'], ['tool', 'A tool'], ['soundtrack', 'A soundtrack']] as const;

/// The games that it belongs to, and which of their versions it fits.
function MadeFor({projects, compatibility}: Document) {
    const versionsOf = (id: string) => compatibility.find(({projectId}) => projectId === id)?.versions ?? '';
    const others = (id: string) => compatibility.filter(({projectId}) => projectId !== id);
    const add = (id: string) => id && changeDocument({projects: [...projects.filter(one => one !== id), id]});
    const drop = (id: string) =>
        changeDocument({projects: projects.filter(one => one !== id), compatibility: others(id)});
    const fit = (projectId: string, versions: string) =>
        changeDocument({compatibility: [...others(projectId), ...versions ? [{projectId, versions}] : []]});
    return (
        <section>
            <h2>Made for</h2>
            {projects.map(id => (
                <div key={id} class="made-for">
                    <span>{gameOf(id).title}</span>
                    <input type="text" aria-label={`Versions of ${gameOf(id).title}`} placeholder="Any version"
                        maxLength={80} value={versionsOf(id)} onInput={event => fit(id, event.currentTarget.value)} />
                    <Button kind="quiet" icon="close" aria-label={`Not for ${gameOf(id).title}`} onClick={() => drop(id)} />
                </div>
            ))}
            <GameField label={projects.length ? 'Another game' : 'A game of the catalogue'} gameId="" choose={add} />
        </section>
    );
}

const About = ({title, summary, description}: Document) => (
    <section>
        <Words label="Title" value={title} change={title => changeDocument({title})} limit={120} />
        <Words label="In one sentence" value={summary} change={summary => changeDocument({summary})} />
        <Words label="What it is like" rows={10} value={description}
            change={description => changeDocument({description})} />
    </section>
);

const Rights = ({basis, rightsHolder, permissionScope, links}: ListingForm['evidence']) => (
    <section>
        <h2>Your rights to it</h2>
        <Words label="Why you may share it" value={basis} change={basis => changeEvidence({basis})}
            hint="I made it; its licence allows it; …" />
        <Words label="Who holds the rights" value={rightsHolder}
            change={rightsHolder => changeEvidence({rightsHolder})} />
        <Words label="What you may do with it" value={permissionScope}
            change={permissionScope => changeEvidence({permissionScope})} />
        <Words label="Where that can be read" rows={2} value={links} change={links => changeEvidence({links})}
            hint="https://…" />
    </section>
);

function Kind({type, platforms, originalData}: Document) {
    const turn = (platform: string) => (isOn: boolean) =>
        changeDocument({platforms: isOn ? [...platforms, platform] : platforms.filter(one => one !== platform)});
    return (
        <section class="settings">
            <Setting label="Kind">
                <Select label="Kind" value={type} change={type => changeDocument({type})} options={kinds} />
            </Setting>
            <div class="setting">
                <span>Runs on</span>
                <span class="filters">
                    {['Windows', 'Linux', 'macOS'].map(one => (
                        <Tick key={one} isOn={platforms.includes(one)} change={turn(one)}>{one}</Tick>
                    ))}
                </span>
            </div>
            <Setting label="Needs files of another game">
                <Switch isOn={originalData.required} change={required => changeData({required})} />
            </Setting>
        </section>
    );
}

const ToKnow = ({originalData, languages, licenseSummary}: Document) => (
    <section>
        <Words label="What players have to know first" rows={4} value={originalData.instructions}
            change={instructions => changeData({instructions})} />
        {originalData.required && (
            <Words label="Where the other game can be had" value={originalData.sourceUrl}
                change={sourceUrl => changeData({sourceUrl})} hint="https://…" />
        )}
        <Words label="Languages" value={languages} change={languages => changeDocument({languages})} />
        <Words label="Licence" value={licenseSummary}
            change={licenseSummary => changeDocument({licenseSummary})} />
    </section>
);

const Form = ({form: {document, evidence}}: {form: ListingForm}) => (
    <div class="columns">
        <div>
            <About {...document} />
            <Rights {...evidence} />
        </div>
        <div>
            <Kind {...document} />
            <MadeFor {...document} />
            <ToKnow {...document} />
        </div>
    </div>
);

/// From a new listing to where it stands once it is saved. Whoever has gone elsewhere meanwhile stays there.
const leaveNew = ({spaceId}: Editor, to: string) => path.peek() === `/listing/new/${spaceId}` && goInstead(to);

/// Why it cannot be written now, with the way on.
function Obstacle({open}: {open: Editor}) {
    const {listingId, state} = open;
    const again = async () => {
        if (listingId || openSave(nameOf(open))) await lookAgain(open);
        else leaveNew(open, '/marketplace/listings');
    };
    if (state === 'pending') {
        const request = openSave(nameOf(open)), check = () => (request ? checkAgain(request) : settleRequests());
        return (
            <div class="warning">
                <p>Your last save of this listing is not confirmed. You can write on once that is settled.</p>
                {request && isLost(request) ? <RequestButtons request={request} then={again} />
                    : <Button act={() => check().then(again)}>Check again</Button>}
            </div>
        );
    }
    if (state === 'ownership-changed')
        return (
            <div class="warning">
                <p>This PC keeps a text of this listing from before its workspace changed hands.</p>
                <Button act={dropText}>Remove that text</Button>
            </div>
        );
    return <p class="warning">This listing or its workspace is closed, so that nothing can be changed.</p>;
}

/// The text is kept on this computer whenever the player pauses, and sent when they say so.
export function ListingText() {
    const open = editor.value!, {state, draft, isNewer, listingId} = open;
    const isSaving = useSignal(false), sheet = useRef<HTMLElement>(null), newest = useRef(open);
    newest.current = open;
    useLayoutEffect(() => {
        if (!listingId) sheet.current!.querySelector('input')!.focus();
        return () => void keepText(newest.current);
    }, []);
    const save = async () => {
        isSaving.value = true;
        try {
            const id = await saveListing();
            if (!listingId) leaveNew(open, `/listing/${id}/builds`);
        } finally {
            isSaving.value = false;
        }
    };
    const isOpen = state === 'ready' || state === 'unavailable', isNews = isChanged(open);
    const standing = state === 'unavailable' ? 'This PC cannot keep your text.' : keepRefusal.value
        || (isNews ? joined(' ', 'Not saved yet.', !!keptAt.value && `Kept on this PC, ${clock(keptAt.value)}.`)
        : listingId ? 'Saved.' : '');
    return (
        <section ref={sheet} class="listing-text">
            {!isOpen && <Obstacle open={open} />}
            {isOpen && isNewer && isNews && (
                <p class="warning">
                    This listing was changed elsewhere since you wrote. What you did not touch is as it is there now.
                </p>
            )}
            <fieldset disabled={!isOpen || isSaving.value}><Form form={draft.form} /></fieldset>
            {isOpen && (
                <footer>
                    <small role="status" class={keepRefusal.value ? 'reason' : ''}>{standing}</small>
                    {isNews && (
                        <Button kind="quiet" disabled={isSaving.value} onClick={() => confirm('Discard your changes?',
                            listingId ? 'The listing stays as it was saved last.' : 'Nothing of it is left.', 'Discard',
                            dropText)}>Discard</Button>
                    )}
                    <Button kind="primary" disabled={!isNews} act={save}>Save</Button>
                </footer>
            )}
        </section>
    );
}
