import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import {refresh} from '../src/core/state';
import {loadAchievements, measured, standing} from '../src/library/achievements';

const one = (id: string, goal = 1) => ({id, title: id, text: '', goal});

test('what was reached last stands first, and what is to come tells how far the player is', async () => {
    const hearts = {...one('hearts', 160), measure: 'Hearts', per: 16};
    const answers: Record<string, unknown> = {
        '/data/achievements.json': {zelda: {saves: [], achievements: [one('a'), one('b'), one('c'), one('d'), hearts]}},
        '/ipc/snapshot': {
            preferences: {games: {}}, running: [], downloads: [], releases: null,
            automaticProgress: {
                unlocked: {zelda: {a: {detectedAt: 5}, b: {detectedAt: 9}, c: {detectedAt: 9}}},
                status: {zelda: {goalProgress: {hearts: 100}}},
            },
        },
    };
    Object.assign(globalThis, {window: {}, fetch: async (path: string) => new Response(JSON.stringify(answers[path]))});
    await Promise.all([refresh(), loadAchievements()]);
    const {reached, coming} = standing('zelda');
    deepEqual(reached.map(({id}) => id), ['c', 'b', 'a']);
    deepEqual(coming.map(({id, share}) => [id, share]), [['d', 0], ['hearts', 0.625]]);
    equal(measured(coming[1]), 'Hearts: 6 of 10');
    deepEqual(standing('doom'), {reached: [], coming: []});
});
