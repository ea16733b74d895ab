import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import {changeSaves, lookAtSaves, saves, slotsOf, unsettledIn, type Saves} from '../src/library/saves';

test('each slot shows what lies here and in the cloud, and every other copy once', () => {
    const save = (slot: number, digest: string, label?: string) => ({slot, digest, bytes: 51, label});
    const cloud = (slot: number, digest: string, revision: string) => ({...save(slot, digest), revision});
    const older = (digest: string, archivedAt: number) => ({digest, archivedAt, bytes: 51, label: null});
    const saves: Saves = {
        accountKey: '', enabled: true, localHistoryError: null, localTransferUnavailable: null, localUnavailable: null,
        deviceSync: {automatic: false},
        saves: [cloud(10, 'a', '1'), cloud(0, 'b', '2')], history: [cloud(0, 'c', '3')],
        localSaves: [save(0, 'a', 'Hangar'), {slot: 3, error: 'odd'}], previousLocalSaves: [save(0, 'd')],
        localHistory: {0: [older('d', 4), older('a', 3), older('e', 2)], 7: [older('f', 1)]},
    };
    const shown = slotsOf(saves).map(({slot, name, here, cloud, older}) =>
        [slot, name, here?.digest, cloud?.digest, older.map(one => `${one.action} ${one.digest}`).join(', ')]);
    deepEqual(shown, [
        [0, 'Hangar', 'a', 'b', 'restore-local-backup d, restore-local-history e, promote-history c'],
        [3, 'Another file', undefined, undefined, ''],
        [7, 'Empty', undefined, undefined, 'restore-local-history f'],
        [10, 'Hangar', undefined, 'a', ''],
    ]);
    deepEqual(unsettledIn(slotsOf({...saves, deviceSync: {automatic: true, next: {0: 'choose', 3: 'choose'}}}))?.text,
        '1 save changed here and in the cloud');
    deepEqual(unsettledIn(slotsOf({...saves, saves: [], deviceSync: {automatic: true, next: {0: 'choose'}}})), null);
    const going = {...saves, deviceSync: {automatic: true, next: {0: 'upload' as const}, sending: true}};
    deepEqual([slotsOf(going)[0].next, unsettledIn(slotsOf(going))], ['now', null]);
    const whileOff = slotsOf({...saves, enabled: false})[0].older.map(one => one.action);
    deepEqual(whileOff, ['restore-local-backup', 'restore-local-history']);
});

test('a refusal shows at once, also when the service no longer tells how things stand', async () => {
    const refused = new Response('"The cloud save changed."', {status: 400}), silence = new Promise(() => {});
    const fetch = async (_: string, {body}: {body: string}) =>
        (JSON.parse(body).action === 'status' ? silence : refused);
    Object.assign(globalThis, {window: {}, fetch});
    await rejects(() => changeSaves('upload', {}), /The cloud save changed./);
});

test('what the player has just switched off does not come back with an answer that was asked for before', async () => {
    const answers: ((enabled: boolean) => void)[] = [];
    const fetch = () => new Promise(answer => answers.push(enabled =>
        answer(Response.json({saves: [], enabled, deviceSync: {automatic: false}}))));
    Object.assign(globalThis, {window: {}, fetch});
    const looks = [lookAtSaves(), lookAtSaves()];
    answers[1](false);
    await looks[1];
    answers[0](true);
    await looks[0];
    equal(saves.value?.enabled, false);
});
