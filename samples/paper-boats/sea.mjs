// The sound of a calm sea, as the sample plays it: node sea.mjs FILE
import {writeFile} from 'node:fs/promises';

const rate = 44_100, seconds = 90, swells = 11;
const sound = new Int16Array(rate * seconds);
let seed = 1, deep = 0;
for (let at = 0; at < sound.length; ++at) {
    seed = (seed * 48_271) % 2_147_483_647;
    const noise = seed / 1_073_741_823.5 - 1, swell = Math.sin((Math.PI * swells * at) / sound.length) ** 2;
    deep += (noise - deep) * (0.02 + 0.06 * swell);
    sound[at] = 9_000 * (0.3 + swell) * deep + 250 * swell * noise;
}
await writeFile(process.argv[2], sound);
