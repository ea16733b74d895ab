// What a creator writes about a game to come. This computer keeps the text until it is saved, also over a restart.
import {signal} from '@preact/signals';
import {invoke, Refusal} from '../core/api';
import {isSame} from '../core/equal';
import {list, number, orNone, received, record, text} from '../core/received';
import type {EditorContext, ListingDraft, ListingForm, Workspace} from '../core/records';
import {ownedByPlayer, player} from '../core/state';
import {forgetTyped, saveTyped, type, typed} from '../parts/typed';
import {change, withNotes} from './requests';

export interface Listing {
    id: string;
    title: string;
    revision: number;
}

/// A workspace with what is in it.
export interface Shelf extends Workspace {
    listings: Listing[];
}

const ask = (action: string, data: object) => invoke('marketplace_request', {action, data});

export async function shelves(): Promise<Shelf[]> {
    const {spaces} = received<{spaces: Workspace[]}>(
        await ask('spaces', {}), {spaces: list(record<Workspace>({id: text, title: text}))});
    return Promise.all(spaces.map(async space => received<Shelf>(
        {...space, ...await ask('listings', {spaceId: space.id}) as object},
        {listings: list(record<Listing>({id: text, title: text, revision: number}))})));
}

export const emptyForm: ListingForm = {
    document: {
        title: '', summary: '', description: '', type: 'game', languages: '', licenseSummary: '', supportProjectId: '',
        platforms: ['Windows'], projects: [], compatibility: [],
        originalData: {required: false, instructions: '', sourceUrl: ''},
    },
    evidence: {basis: '', rightsHolder: '', permissionScope: '', links: ''},
};

const lists = {
    platforms: list(text), projects: list(text),
    compatibility: list(record<ListingForm['document']['compatibility'][number]>({projectId: text, versions: text})),
};

/// What came from outside in the shape of ours. What it has besides stays, for others may have written it.
function shaped<Value>(like: Value, from: unknown): Value {
    if (typeof like !== 'object' || like === null) return typeof from === typeof like ? from as Value : like;
    if (typeof from !== 'object' || from === null) return like;
    const given = from as Record<string, unknown>;
    const members = Object.entries(like).map(([name, one]) =>
        [name, name in lists ? lists[name as keyof typeof lists](given[name]) ?? one : shaped(one, given[name])]);
    return {...given, ...Object.fromEntries(members)} as Value;
}

/// What the player has changed since `base`, on top of what others made of that meanwhile.
export function merged<Value>(mine: Value, base: Value | undefined, theirs: Value | undefined): Value {
    if (isSame(mine, base)) return theirs as Value;
    if (typeof mine !== 'object' || mine === null || Array.isArray(mine)) return mine;
    const members = Object.entries(mine).map(([name, one]) =>
        [name, merged(one, base?.[name as keyof Value], theirs?.[name as keyof Value])]);
    return {...theirs, ...Object.fromEntries(members)};
}

export interface Editor {
    spaceId: string;
    /// None for a new listing.
    listingId?: string;
    /// Whether it can be written, or what is in the way.
    state: NonNullable<EditorContext['local']>['state'] | 'closed';
    draft: ListingDraft;
    /// What the listing says was changed elsewhere since the text was begun.
    isNewer: boolean;
}

/// The one that is open: the core grants the right to keep a text to one at a time.
export const editor = ownedByPlayer<Editor | null>(null);
/// When this computer last kept the text; 0 while there is none to keep.
export const keptAt = signal(0);
/// Why it cannot keep it.
export const keepRefusal = signal('');

/// The right to keep a text, and of which listing.
let lease: {place: string; id?: string} | null = null;

type Of = Pick<Editor, 'spaceId' | 'listingId'>;
export const nameOf = ({spaceId, listingId}: Of) => listingId ?? `new in ${spaceId}`;
const placeOf = (of: Of) => `${player.peek()} listing ${nameOf(of)}`;
const unkept = (of: Of) => typed.peek()[placeOf(of)];
const isOpen = (of: Of) => !!editor.peek() && placeOf(editor.peek()!) === placeOf(of);

async function askForEditor(spaceId: string, listingId?: string): Promise<EditorContext> {
    const context = await withNotes(() =>
        invoke('marketplace_editor_context', {accountKey: player.peek() ?? '', spaceId, listingId}));
    lease = {place: placeOf({spaceId, listingId}), id: context.local?.lease};
    return context;
}

/// The title of a new listing that this computer keeps until it is saved. It may have none yet.
export async function unsavedIn(spaceId: string): Promise<string | null> {
    const {local} = await askForEditor(spaceId);
    return local?.snapshot ? local.snapshot.form.document.title || 'Without a title' : null;
}

/// What the player has opened last. It may still be on its way.
let wanted = '';

/// Begins with the text that this computer has kept, and else with the listing as it is.
export async function openEditor(spaceId: string, listingId?: string) {
    wanted = nameOf({spaceId, listingId});
    const {space, item, local} = await askForEditor(spaceId, listingId);
    const {workspace} = received<{workspace: {revision: number; ownershipRevision: number}}>(
        space, {workspace: record({revision: number, ownershipRevision: number})});
    const known = received<{listing: {revision: number} | null}>(
        item ?? {}, {listing: orNone(record({revision: number}))}).listing;
    const form = shaped(emptyForm, known);
    const base = {
        ownershipRevision: workspace.ownershipRevision, spaceRevision: workspace.revision, revision: known?.revision,
        form: {document: form.document, evidence: form.evidence},
    };
    const of = {spaceId, listingId}, typed = unkept(of), state = local?.state ?? 'closed';
    // Of a save in doubt the core tells no text: what the player still sees stays.
    const sent = state === 'pending' && isOpen(of) ? editor.peek()!.draft : undefined;
    const kept: ListingDraft | undefined = typed ? JSON.parse(typed.text) : local?.snapshot ?? sent;
    editor.value = {
        ...of, state, isNewer: !!kept && !isSame(kept.base.form, base.form),
        draft: {base, form: kept ? merged(kept.form, kept.base.form, base.form) : base.form},
    };
    keptAt.value = typed ? 0 : local?.savedAt ?? 0;
    keepRefusal.value = '';
    if (typed) void keepText(of);
}

/// How the listing stands now, unless the player went on to another one.
export async function lookAgain(of: Of) {
    if (wanted === nameOf(of)) await openEditor(of.spaceId, of.listingId);
}

/// For its own page, which knows no more of it than its id.
export async function openListing(listingId: string) {
    wanted = listingId;
    const {listing} = received<{listing: {spaceId: string}}>(
        await ask('listing', {id: listingId}), {listing: record({spaceId: text})});
    await lookAgain({spaceId: listing.spaceId, listingId});
}

export const isChanged = ({draft: {base, form}}: Editor) => !isSame(form, base.form);

/// The right to keep a text ends with a session, and when that of another listing is asked for.
async function withLease<Answer>(of: Of, act: (lease: string) => Promise<Answer>): Promise<Answer> {
    const place = placeOf(of);
    try {
        return await act(lease?.place === place && lease.id || '');
    } catch (refusal) {
        if ((refusal as Refusal).code !== 'draft_access_changed' || placeOf(of) !== place) throw refusal;
        const {local} = await askForEditor(of.spaceId, of.listingId);
        return act(local?.lease ?? '');
    }
}

/// A text that is again what the service has need not be kept.
async function keep(of: Of, draft: ListingDraft) {
    const edit = isSame(draft.form, draft.base.form) ? {operation: 'remove' as const}
        : {operation: 'save' as const, snapshot: draft};
    const {savedAt} = await withLease(of, lease => withNotes(() => invoke('marketplace_edit_local', {lease, ...edit})));
    if (isOpen(of)) keptAt.value = savedAt ?? 0;
}

let pause: ReturnType<typeof setTimeout>;

/// Keeps what the player has typed.
export async function keepText(of: Of) {
    clearTimeout(pause);
    if (!unkept(of)) return;
    const refusal = await saveTyped(placeOf(of)).then(() => '', (refusal: Error) => refusal.message);
    if (isOpen(of)) keepRefusal.value = refusal;
}

/// It is kept as soon as the player pauses.
export function write(form: ListingForm) {
    const now = editor.peek()!, draft = {...now.draft, form};
    editor.value = {...now, draft};
    type(placeOf(now), {
        by: player.peek(), text: JSON.stringify(draft), save: text => keep(now, JSON.parse(text)),
    });
    clearTimeout(pause);
    pause = setTimeout(keepText, 1000, now);
}

/// Goes back to the listing as the service has it.
export async function dropText() {
    const now = editor.peek()!;
    write(now.draft.base.form);
    await keepText(now);
    await lookAgain(now);
}

/// Sends the text to the service, and answers the listing's id.
export async function saveListing(): Promise<string> {
    const now = editor.peek()!, {spaceId, listingId, draft} = now, {base, form} = draft;
    if (!form.document.title.trim()) throw new Refusal('Give the listing a title.');
    await keepText(now);
    const {document, evidence} = form, {spaceRevision, revision} = base, place = placeOf(now);
    const seeAgain = () => lookAgain(now).catch(() => {});
    try {
        const answer = await withLease(now, lease => change({
            action: 'listing-save', title: document.title, listing: nameOf(now),
            data: {spaceId, spaceRevision, listingId, revision, document, evidence},
            listingDraft: {lease, snapshot: draft},
        }));
        // Perhaps this computer could not keep it.
        if (typed.peek()[place]?.text === JSON.stringify(draft)) forgetTyped(place);
        await seeAgain();
        return received<{listingId: string}>(answer, {listingId: text}).listingId;
    } catch (refusal) {
        void seeAgain();                                      // a slow service would hold up the refusal
        throw refusal;
    }
}
