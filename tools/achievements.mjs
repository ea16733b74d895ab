// What the pages know of achievements: /data/achievements.json, by game. The core alone decides which ones are reached.
//
//   saves              names of the game's saves, with at most one "*" each
//   note               why the player should choose the folder of the saves
//   achievements       in their order:
//     id, title, text
//     hidden           true: it would tell too much to whoever has not reached it
//     goal             the value at which it is reached
//     measure, per     what the value counts, as far as a player would count it: "Hearts", of which 16 make one
import {readFile} from 'node:fs/promises';
import {join} from 'node:path';

const measures = {
    arcomageTaverns: 'Taverns', cc0golds: 'Cups', cc1golds: 'Cups', cc2golds: 'Cups', cc3golds: 'Cups',
    clears: 'Missions', completed: 'Missions', completionBasisPoints: 'Per cent', equipment: 'Items', gold: 'Gold',
    golds: 'Cups', healthCapacity: 'Hearts', level: 'Level', maxLife: 'Life', medals: 'Medals',
    nativeCount: 'Achievements', orbs: 'Orbs', partyLevel: 'Level', powerCells: 'Power cells', questItems: 'Items',
    scenarios: 'Scenarios', scoutFlies: 'Scout flies', skulltulas: 'Tokens', spirits: 'Star spirits', stars: 'Stars',
};
const perOne = {completionBasisPoints: 100, healthCapacity: 16};

const bitsIn = mask => [...mask.toString(2)].filter(bit => bit === '1').length;

function achievementForPages({id, title, description, spoiler, rule: {metric, gte, allBits}}) {
    const goal = gte ?? bitsIn(allBits);
    return {
        id, title, text: description, hidden: spoiler || undefined, goal,
        measure: goal > 1 ? measures[metric] : undefined, per: perOne[metric],
    };
}

export async function achievementsForPages(folder) {
    const {series} = JSON.parse(await readFile(join(folder, 'achievements.json'), 'utf8'));
    return Object.fromEntries(series.filter(({achievements}) => achievements.length).map(
        ({gameId, adapter: {patterns, note}, achievements}) =>
            [gameId, {saves: patterns, note, achievements: achievements.map(achievementForPages)}]));
}
