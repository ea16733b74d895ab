// What the sample is heard to play: node sounds.mjs FOLDER
import {writeFile} from 'node:fs/promises';
import {join} from 'node:path';

const rate = 44_100;

// A calm sea, whose end goes over into its beginning.
function* sea(seconds = 90, swells = 11) {
    let seed = 1, deep = 0;
    for (let at = 0; at < rate * seconds; ++at) {
        seed = (seed * 48_271) % 2_147_483_647;
        const noise = seed / 1_073_741_823.5 - 1, swell = Math.sin((Math.PI * swells * at) / (rate * seconds)) ** 2;
        deep += (noise - deep) * (0.02 + 0.06 * swell);
        yield 9_000 * (0.3 + swell) * deep + 250 * swell * noise;
    }
}

// A drop, for a new boat.
function* drop() {
    for (let at = 0; at < rate; ++at) {
        const time = at / rate, loudness = 3_000 * Math.min(1, time / 0.01) * Math.exp(-6 * time) * (1 - time);
        yield loudness * (Math.sin(2 * Math.PI * 523 * time) + 0.3 * Math.sin(2 * Math.PI * 1_046 * time));
    }
}

for (const sound of [sea, drop]) await writeFile(join(process.argv[2], `${sound.name}.pcm`), Int16Array.from(sound()));
