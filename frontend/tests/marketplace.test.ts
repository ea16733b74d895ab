import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import {h, render} from 'preact';
import {act} from 'preact/test-utils';
import type {ListingForm, MarketplaceRequest} from '../src/core/records';
import type {Build} from '../src/marketplace/builds';
import {soon} from './soon';

/// As much of a window as modules ask for while they load.
const kept = new Map<string, string>();
const window = Object.assign(new EventTarget(), {
    location: {hash: ''},
    localStorage: {getItem: (name: string) => kept.get(name) ?? null, setItem: kept.set.bind(kept)},
    document: {
        hidden: false, addEventListener() {}, documentElement: {classList: new Set()}, querySelector: () => null,
    },
});
Object.assign(globalThis, {window}, window, {addEventListener: window.addEventListener.bind(window)});

type Asked = Record<string, any>;
let answers: Record<string, (args: Asked) => unknown> = {};
const refusal = (code: string, message = code) => JSON.stringify({code, message, status: 409});
const fetch = async (address: string, {body}: {body: string}) => {
    try {
        return Response.json(await answers[address.slice('/ipc/'.length)](JSON.parse(body)) ?? null);
    } catch (error) {
        return Response.json((error as Error).message, {status: 400});
    }
};
Object.assign(globalThis, {fetch});

/// A core that notes changes as ours does. The service loses the answers to `lost`, and never hears of `unheard`.
function standIn() {
    const items: MarketplaceRequest[] = [], sent: Asked[] = [], done = new Map<string, unknown>();
    const core = {items, sent, done, lost: '', unheard: ''};
    const answerTo = ({action, data}: Asked) => {
        const {requestKey} = data;
        const item: MarketplaceRequest =
            items.find(one => one.requestKey === requestKey) ?? {requestKey, action, createdAt: 1};
        if (!items.includes(item)) items.unshift(item);
        if (action === core.unheard) throw new Error('No answer.');
        if (!done.has(requestKey)) done.set(requestKey, {state: 'done', buildId: `build ${done.size}`});
        if (action === core.lost) throw new Error('No answer.');
        item.receipt = {state: 'done', draftNumber: null};
        return done.get(requestKey);
    };
    answers = {
        marketplace_request: args => {
            sent.push(args);
            return answerTo(args);
        },
        marketplace_recover: ({operation, requestKey}) => {
            const at = items.findIndex(one => one.requestKey === requestKey);
            if (operation === 'list') return {items, outcome: 'listed'};
            if (operation === 'remove') return {items: items.splice(at, 1) && items, outcome: 'removed'};
            if (operation === 'check' && !done.has(requestKey)) return {items, outcome: 'unknown'};
            items[at].receipt = {state: 'done', draftNumber: null};
            return {items, outcome: 'confirmed'};
        },
    };
    return core;
}

const publish = {action: 'preview-publish', title: 'Paper Boats 3', data: {buildId: 'b', áé: '\u{1f600}\u0001'}};

test('a change is told apart as the service does it, whatever is in it', async () => {
    const {hashOf} = await import('../src/marketplace/requests');
    const data = {b: [{d: 'ü\u{1f600}\u0001"', c: 2}], a: {z: true, y: ''}};
    // Of listing-save, a line feed and {"a":{"y":"","z":true},"b":[{"c":2,"d":"ü😀\\u0001\\""}]}.
    equal(await hashOf('listing-save', data), '1502af56da5d6662deb4a6e25fae45a0d7d370a170ea05bf6e9205b274cbf2d8');
});

test('pressing again repeats a change in doubt, and once it is settled makes a new one', async () => {
    const core = standIn();
    const {change, lookAtRequests, requests, subjectOf} = await import('../src/marketplace/requests');
    core.lost = 'preview-publish';
    await rejects(() => change(publish), /No answer/);
    await rejects(() => change(publish), /No answer/);
    core.lost = '';
    await change(publish);
    await change(publish);
    const keys = core.sent.map(({data}) => data.requestKey);
    deepEqual([new Set(keys.slice(0, 3)).size, core.done.size], [1, 2]);
    equal(keys[3] === keys[2], false);
    await lookAtRequests();
    deepEqual(requests.value!.map(one => subjectOf(one)?.title), ['Paper Boats 3', 'Paper Boats 3']);
});

test('a change that never arrived waits for the player, and one that did is settled by itself', async () => {
    const {change, remove, requests, settleRequests, undecided} = await import('../src/marketplace/requests');
    const core = standIn();
    core.lost = 'preview-publish';
    core.unheard = 'build-submit';
    for (const action of ['preview-publish', 'build-submit'])
        await rejects(() => change({...publish, action}), /No answer/);
    await settleRequests();
    deepEqual(undecided.value.map(({action}) => action), ['build-submit']);
    deepEqual(requests.value!.map(({receipt}) => !!receipt), [false, true]);
    await remove(undecided.value[0]);
    deepEqual([undecided.value.length, requests.value!.length], [0, 1]);
});

test('what the player wrote stands on top of what others changed meanwhile', async () => {
    const {emptyForm, merged} = await import('../src/marketplace/listings');
    const form = (members: Partial<ListingForm['document']>): ListingForm =>
        ({...emptyForm, document: {...emptyForm.document, ...members}});
    const base = form({title: 'Boats', summary: 'Small', platforms: ['Windows']});
    const mine = form({title: 'Paper Boats', summary: 'Small', platforms: ['Windows']});
    const theirs = {...form({title: 'Ships', summary: 'Tiny', platforms: ['Linux']}), trailer: 'a'};
    const {document, ...others} = merged<ListingForm>(mine, base, theirs);
    deepEqual([document.title, document.summary, document.platforms], ['Paper Boats', 'Tiny', ['Linux']]);
    equal((others as unknown as typeof theirs).trailer, 'a');
});

/// An editor's core: what it keeps, and the right to keep it.
function keepTexts(listing: {revision: number; document: object}) {
    const core = {listing, kept: {} as Record<string, Asked>, lease: 0, of: '', refuses: false, isFull: false};
    Object.assign(answers, {
        marketplace_editor_context: ({listingId}: Asked) => {
            core.of = listingId ?? 'new';
            return {
                space: {workspace: {revision: 1, ownershipRevision: 1}}, item: {listing: core.listing},
                local: {lease: `${++core.lease}`, state: 'ready', snapshot: core.kept[core.of], savedAt: 5},
            };
        },
        marketplace_edit_local: ({lease, operation, snapshot}: Asked) => {
            if (lease !== `${core.lease}` || core.refuses) throw new Error(refusal('draft_access_changed'));
            if (core.isFull) throw new Error(refusal('local_drafts_full'));
            core.kept[core.of] = snapshot;
            return {savedAt: operation === 'save' ? 6 : null};
        },
    });
    return core;
}

test('a text is kept until it is saved, also when the right to keep it has ended meanwhile', async () => {
    standIn();
    const fits = [{projectId: 'paper-boats', versions: '2'}], projects = ['paper-boats'];
    const core = keepTexts({revision: 3, document: {
        title: 'Boats', trailer: 'a', platforms: 'none', projects: [7, ...projects], compatibility: [null, ...fits, {}],
    }});
    const {editor, isChanged, keepRefusal, keepText, keptAt, openEditor, unsavedIn, write} =
        await import('../src/marketplace/listings');
    await openEditor('space', 'boats');
    const {form} = editor.value!.draft;
    const title = (title: string) => write({...form, document: {...form.document, title}});
    deepEqual([form.document.platforms, (form.document as Asked).trailer, isChanged(editor.value!)],
        [['Windows'], 'a', false]);
    deepEqual([form.document.projects, form.document.compatibility], [projects, fits]);
    ++core.lease;                                             // as after another sign-in
    title('Paper Boats');
    await keepText(editor.value!);
    deepEqual([core.kept.boats.form.document.title, keptAt.value, keepRefusal.value], ['Paper Boats', 6, '']);
    title('Paper Barges');
    equal(await unsavedIn('space'), null);
    await keepText(editor.value!);
    deepEqual([core.kept.boats.form.document.title, core.kept.new], ['Paper Barges', undefined]);

    core.refuses = true;
    title('Paper Ships');
    await keepText(editor.value!);
    equal(keepRefusal.value, 'draft_access_changed');
    core.refuses = false;
    core.listing = {...core.listing, revision: 4};            // something else of it was changed
    await openEditor('space', 'boats');
    equal(editor.value!.isNewer, false);
    core.listing = {revision: 5, document: {title: 'Boats', summary: 'Newer'}};
    await openEditor('space', 'boats');                       // after a look at another page
    const {document} = editor.value!.draft.form;
    deepEqual([document.title, document.summary, editor.value!.isNewer], ['Paper Ships', 'Newer', true]);
    title('Boats');
    await keepText(editor.value!);
    const {account} = await import('../src/core/state');
    account.value = {phase: 'signed-in', accountKey: 'another'} as typeof account.value;
    equal(editor.value, null);
});

test('what is saved late disturbs nobody who went on, and is not done for somebody else', async () => {
    const core = standIn(), texts = keepTexts({revision: 1, document: {title: 'Boats'}});
    const {editor, keepRefusal, openEditor, saveListing, write} = await import('../src/marketplace/listings');
    const {account} = await import('../src/core/state'), {saveAllTyped} = await import('../src/parts/typed');
    const {marketplace_request} = answers, listingId = 'boats';
    /// Answers once the next request is on its way, with what lets it arrive.
    const nextRequest = () => new Promise<() => void>(tell => {
        answers.marketplace_request = async args => {
            await new Promise<void>(tell);
            return {...marketplace_request(args) as object, listingId};
        };
    });
    const rename = (title: string) => {
        const {form} = editor.value!.draft;
        write({...form, document: {...form.document, title}});
    };

    await openEditor('space', listingId);
    texts.isFull = true;
    rename('Paper Boats');
    let isSent = nextRequest();
    const first = saveListing();
    let arrive = await isSent;
    equal(keepRefusal.value, 'local_drafts_full');
    equal(await saveAllTyped(1), true);                       // who quits now is asked, and need not wait
    const next = openEditor('space', 'kites');
    arrive();
    await Promise.all([first, next]);
    deepEqual([editor.value!.listingId, keepRefusal.value, await saveAllTyped()], ['kites', '', false]);

    texts.isFull = false;
    rename('Kites');
    const {change} = await import('../src/marketplace/requests');
    isSent = nextRequest();
    const second = saveListing();
    arrive = await isSent;
    const third = change(publish);
    account.value = {phase: 'signed-in', accountKey: 'somebody else'} as typeof account.value;
    arrive();
    await second;
    await rejects(() => third, /signed out/);
    equal(core.sent.length, 2);
});

test('a listing that is found late does not take the place of one that was opened since', async () => {
    keepTexts({revision: 1, document: {title: 'Boats'}});
    const {editor, openListing} = await import('../src/marketplace/listings');
    const found: Record<string, (answer: object) => void> = {};
    answers.marketplace_request = ({data: {id}}) => new Promise(done => (found[id] = done));
    const opened = ['boats', 'kites'].map(openListing);
    await soon(() => 'boats' in found && 'kites' in found);
    found.kites({listing: {spaceId: 'space'}});
    await opened[1];
    found.boats({listing: {spaceId: 'space'}});
    await opened[0];
    equal(editor.value!.listingId, 'kites');
});

const target = (publicationId: string) =>
    ({publicationId, accountKey: 'me', listingId: 'l', architecture: 'x64', archiveBytes: 9, version: '1',
        originalDataRequired: false});

test('previews are installed one after another, and one that was ended is no refusal', async () => {
    const {followPreviews, install, play, standing, stopAllWork, stopWork, works} =
        await import('../src/marketplace/previews');
    followPreviews();
    const begun: string[] = [], pending: ((refusal: string) => void)[] = [];
    const hear = (publicationId: string) => {
        const detail = {publicationId, phase: 'downloading', done: 3_000_000, total: 9_000_000};
        window.dispatchEvent(Object.assign(new Event('tolvu:marketplace-preview-progress'), {detail}));
    };
    answers = {
        install_marketplace_preview: ({target}) => {
            begun.push(target.publicationId);
            return new Promise((_, end) => pending.push(text => end(new Error(text))));
        },
        end_operation: ({name}) => {
            equal(name, 'private-preview:a');
            hear('a');
            equal(standing(works.value.a), 'Stopping…');
            pending[0]('It was interrupted.');
        },
        marketplace_preview_play: () => {
            throw new Error(refusal('preview_repair_needed', 'It has changed.'));
        },
    };
    const pause = () => new Promise(done => setTimeout(done, 5));
    const [first, second, third] = ['a', 'b', 'c'].map(target).map(install);
    await pause();
    hear('of an earlier page');
    hear('a');
    deepEqual(Object.entries(works.value).map(([id, work]) => [id, standing(work)]).sort(), [
        ['a', 'Downloading: 3 MB of 9 MB'], ['b', 'Waits for its turn…'], ['c', 'Waits for its turn…']]);
    await stopWork(target('b'));
    await stopWork(target('a'));
    deepEqual([await first, await second], [null, null]);
    await pause();
    pending[1]('The disk is full.');
    await rejects(() => third, /full/);
    deepEqual([begun, works.value], [['a', 'c'], {}]);
    const left = install(target('d')), {account} = await import('../src/core/state');
    await pause();
    account.value = {phase: 'signed-out'} as typeof account.value;
    pending[2]('The connected account changed.');
    equal(await left, null);

    // Whoever signs out leaves nothing for which the next player would have to wait.
    const hanging = [install(target('e')), install(target('f'))], ended: string[] = [];
    await pause();
    answers.end_operation = ({name}) => {
        ended.push(name);
        pending[3]('It was interrupted.');
    };
    await stopAllWork();
    deepEqual([await Promise.all(hanging), ended, begun.at(-1)], [[null, null], ['private-preview:e'], 'e']);
    const refused = await play(target('a')).catch(refusal => refusal);
    deepEqual([refused.message, refused.remedy.label], ['It has changed.', 'Repair']);
});

/// What the core tells while these previews are played.
const libraryWhile = (played: string[]) => ({
    running: played.map(id => ({gameId: `private-preview:${id}`, seconds: 1})),
    preferences: {}, downloads: [],
});

test('a preview that is taken back stays where it can be stopped, as long as it is played', async () => {
    const {lookAtPreviews, previews} = await import('../src/marketplace/previews');
    const {refresh} = await import('../src/core/state');
    let offered = ['a', 'b', 'c'], played = ['b'];
    answers = {
        marketplace_request: () => ({
            previews: offered.map(id => ({title: id, instructions: '', target: target(id)})),
        }),
        snapshot: () => libraryWhile(played),
    };
    const ids = async () => {
        await refresh();
        await lookAtPreviews();
        return previews.value!.map(one => one.target.publicationId).join('');
    };
    equal(await ids(), 'abc');
    offered = ['c'];
    equal(await ids(), 'cb');
    played = [];
    await refresh();
    await soon(() => previews.value!.length === 1);
    deepEqual(previews.value!.map(one => one.target.publicationId), ['c']);
});

test('a preview that has ended can be played again, also while the service tells nothing of it', async () => {
    const {usePreview} = await import('../src/marketplace/preview-standing');
    const {refresh} = await import('../src/core/state');
    const boats = target('b');
    let isAway = false, played = ['b'], now: ReturnType<typeof usePreview>;
    answers = {
        marketplace_preview_local_status: () => {
            if (isAway) throw new Error('The service is away.');
            return 'running';
        },
        marketplace_request: () => ({previews: []}),
        snapshot: () => libraryWhile(played),
    };
    const Page = () => {
        now = usePreview(boats);
        return null;
    };
    const body = {childNodes: [], firstChild: null} as unknown as HTMLElement;
    const answered = () => new Promise(done => setTimeout(done, 5));
    await refresh();
    await act(() => render(h(Page, {}), body));
    await answered();
    equal(now!.status, 'running');
    isAway = true;
    played = [];
    await act(refresh);
    await answered();
    deepEqual([now!.status, now!.refusal], ['installed', 'The service is away.']);
    render(null, body);
});

test('whoever has signed out hears at the end that a preview may still run', async () => {
    const {isPlayed} = await import('../src/marketplace/previews');
    const {account, follow, isLoaded} = await import('../src/core/state');
    let played = ['b'];
    const state = {phase: 'signed-in', accountKey: 'a'};
    answers = {
        native_auth_status: () => ({...state}),
        snapshot: () => libraryWhile(played),
        marketplace_request: () => ({previews: []}),
    };
    const become = async (phase: string, isKnown: boolean, mayRun: boolean) => {
        state.phase = phase;
        account.value = {...state} as typeof account.value;
        const now = () => [isLoaded.value, isPlayed.value], expected = [isKnown, mayRun];
        await soon(() => `${now()}` === `${expected}`);
        deepEqual(now(), expected);
    };
    follow();
    await become('signed-in', true, true);
    await become('signed-out', false, true);
    played = [];
    await become('signed-in', true, false);
    await become('signed-out', false, false);
});

test('a build goes on from wherever it was left, and asks for its package only when that has not arrived', async () => {
    const {chosen, finish, publishZip, underWay, stopSending} = await import('../src/marketplace/builds');
    const steps: string[] = [];
    const of = {title: 'Boats', target: {...target(''), spaceId: 's', listingRevision: 1, ownershipRevision: 1}};
    const core = standIn(), {marketplace_request} = answers;
    const selection = {id: 'zip', file: {name: 'mine.zip', sizeBytes: 9, sha256: 'a'}, preview: null};
    let hasArrived = false, isCut = true, revision = 1, chosenFor = 1;
    Object.assign(answers, {
        marketplace_request: (args: Asked) => {
            steps.push(args.action);
            if (args.action === 'build-submit' && !hasArrived) throw new Error(refusal('upload_missing'));
            return marketplace_request(args);
        },
        choose_marketplace_zip: ({target}: Asked) => {
            steps.push('choose');
            chosenFor = target.listingRevision;
            return selection;
        },
        upload_marketplace_zip: async ({target}: Asked) => {
            steps.push('send');
            if (target.listingRevision !== revision) throw new Error(refusal('revision_changed'));
            if (chosenFor !== revision) throw new Error(refusal('build_selection_changed'));
            if (isCut) {
                await stopSending();
                throw new Error(refusal('upload_cancelled'));
            }
            hasArrived = true;
        },
        release_marketplace_zip: () => null,
    });
    chosen.value = {target: of.target, selection} as unknown as typeof chosen.value;
    equal(await publishZip(of, '3'), false);
    deepEqual(steps.splice(0), ['build-reserve', 'send']);
    const {buildId} = chosen.value!, build = {buildId, version: '3', state: 'upload-pending'} as Build;
    isCut = false;
    chosen.value = null;                                      // the launcher was closed
    equal(await finish(of, build), true);
    deepEqual(steps.splice(0), ['build-submit', 'choose', 'send', 'build-submit', 'preview-publish']);
    deepEqual([chosen.value, underWay.value, core.done.size], [null, null, 3]);

    // The listing was saved since the package was chosen: one more press asks for that anew.
    hasArrived = false;
    chosen.value = {target: of.target, selection, buildId} as unknown as typeof chosen.value;
    const saved = {...of, target: {...of.target, listingRevision: revision = 2}};
    await rejects(() => finish(saved, build), /build_selection_changed/);
    equal(await finish(saved, build), true);
    deepEqual(steps.splice(0), ['build-submit', 'send', 'build-submit', 'choose', 'send', 'build-submit',
        'preview-publish']);
    revision = chosenFor = 1;

    const {settleRequests} = await import('../src/marketplace/requests');
    core.lost = 'build-reserve';                              // only the answer would have told the build's id
    chosen.value = {target: of.target, selection} as unknown as typeof chosen.value;
    await rejects(() => publishZip(of, '4'), /No answer/);
    core.lost = '';
    await settleRequests();
    equal(await publishZip(of, '4'), true);
    equal(core.done.size, 8);
});
