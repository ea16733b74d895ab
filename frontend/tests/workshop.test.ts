import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import {reviewedMods, type ReviewedMod} from '../src/library/mods';
import {changePack, changes, lookAtListings, lookAtSubscriptions, packs, withTitles} from '../src/library/workshop';

const sails = '3d0c6a52-8f0e-4d57-9b1c-2f6f0b7c5a01', gone = '7b9e1f44-2c3a-4e8d-a6b5-90d1c4e2f701';
const answers: Record<string, unknown> = {
    marketplace_request: {listings: [
        {listingId: sails, storefrontPublicationId: 'a', title: 'Striped sails', about: '', author: ''},
        {listingId: 'without the rest'},
    ]},
    workshop_subscriptions: [{listingId: sails, title: 'Sails'}, {listingId: gone, title: ''}],
};
const fetch = async (path: string) => Response.json(answers[path.slice('/ipc/'.length)]);
Object.assign(globalThis, {window: {}, fetch});

test('a pack shows once, also without a listing, and messages call packs and mods by their titles', async () => {
    await lookAtListings();
    await lookAtSubscriptions();
    deepEqual(packs.value.map(({title, listing, mine}) => [title, !!listing, !!mine]),
        [['Striped sails', true, true], ['A texture pack', false, true]]);
    equal(withTitles(`tolvu-${sails}.rtz, tolvu-${gone}.rtz and my.rtz differ.`),
        `Striped sails, tolvu-${gone}.rtz and my.rtz differ.`);
    reviewedMods.value = [{title: 'Sky', names: ['samples-sky', 'tolvu-1.nrm', 'sky']} as ReviewedMod];
    equal(withTitles('evening_sky needs a dependency. Install the required mod sky, or samples-sky: tolvu-1.nrm.'),
        'evening_sky needs a dependency. Install the required mod Sky, or Sky: Sky.');
});

test('changes wait for each other, and a refusal stops none that follow', async () => {
    const done: string[] = [], [first, second] = packs.value;
    let refuse = (_: Error) => {};
    const refused = changePack(first.listingId, {what: 'Getting', bytes: 9, canStop: true}, () =>
        new Promise((_, reject) => (refuse = reject)));
    const next = changePack(second.listingId, {what: 'Removing', canStop: true}, async () => done.push('removed'));
    await new Promise(resolve => setTimeout(resolve));
    deepEqual(done, []);
    deepEqual(changes.value, {[sails]: {what: 'Getting', bytes: 9, canStop: true}, [gone]: {what: 'Removing'}});
    refuse(new Error('The game library is busy.'));
    await rejects(() => refused, /busy/);
    await next;
    deepEqual([done, changes.value], [['removed'], {}]);
});

test('who wants a pack while playing is told to come back: it is not followed yet, as a mod is', async () => {
    const {refresh} = await import('../src/core/state'), {withAdvice} = await import('../src/library/mods');
    answers.snapshot = {
        running: [{gameId: 'boats'}], downloadsWait: 'play', notifications: {}, preferences: {},
    };
    await refresh();
    const why = 'downloads are paused by your launcher settings.';
    equal(withAdvice(`Workshop ${why}`), `Workshop ${why} Try again when you have stopped playing.`);
    equal(withAdvice(`Mod ${why}`), `Mod ${why} They go on when you have stopped playing.`);
});
