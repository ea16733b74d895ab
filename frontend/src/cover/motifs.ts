// Small pictures of flat shapes that a seed decides. Each fills the box from 0, 0 to its width and height.

/// A number from 0 to 1 at each call, always the same row for the same title.
export type Random = () => number;

/// Path data for each of the three inks that lie on the ground.
export type Inks = [string, string, string];

type Motif = (random: Random, width: number, height: number) => Inks;

const round = (value: number) => Math.round(value * 10) / 10;
const whole = (random: Random, from: number, to: number) => from + Math.floor(random() * (to - from + 1));

/// Path data whose numbers are as short as they may be.
const path = (parts: TemplateStringsArray, ...numbers: number[]) =>
    parts.reduce((text, part, at) => text + round(numbers[at - 1]) + part);

const box = (x: number, y: number, width: number, height: number) => path`M${x} ${y}h${width}v${height}h${-width}z`;

const disc = (x: number, y: number, r: number, sweep: 0 | 1 = 0) =>
    path`M${x - r} ${y}a${r} ${r} 0 1 ${sweep} ${2 * r} 0a${r} ${r} 0 1 ${sweep} ${-2 * r} 0z`;

/// The inner edge runs the other way round, which makes it a hole.
const ring = (x: number, y: number, outer: number, inner: number) => disc(x, y, outer) + disc(x, y, inner, 1);

/// A low sun behind bands of water.
const sun: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    const r = Math.min(width, height) * (0.3 + random() * 0.12);
    const x = width * (0.3 + random() * 0.4), horizon = height * (0.6 + random() * 0.12);
    inks[0] = disc(x, horizon - r * 0.35, r);
    const bands = whole(random, 4, 7);
    for (let i = 0, y = horizon; i < bands; ++i) {
        const thick = ((height - horizon) / bands) * (0.35 + (0.65 * i) / bands);
        inks[i % 2 ? 2 : 1] += box(0, y, width, thick);
        y += (height - horizon) / bands;
    }
    return inks;
};

/// Quarter circles on a grid, turned this way and that.
const tiles: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    const side = width / whole(random, 3, 5);
    for (let y = 0; y < height - side * 0.2; y += side)
        for (let x = 0; x < width; x += side) {
            const ink = whole(random, 0, 3), turn = whole(random, 0, 3);
            if (ink === 3) continue;
            const [cx, cy] = [x + (turn & 1) * side, y + (turn >> 1) * side];
            const [ax, by] = [turn & 1 ? -side : side, turn >> 1 ? -side : side];
            const sweep = (turn === 0 || turn === 3) ? 1 : 0;
            inks[ink] += path`M${cx} ${cy}h${ax}a${side} ${side} 0 0 ${sweep} ${-ax} ${by}z`;
        }
    return inks;
};

/// A creature of a few fat pixels, the same on both sides.
const creature: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    const columns = 11, rows = 8, side = Math.min((width * 0.86) / columns, (height * 0.86) / rows);
    const left = (width - side * columns) / 2, top = (height - side * rows) / 2;
    for (let row = 0; row < rows; ++row)
        for (let column = 0; column < 6; ++column) {
            const near = 1 - Math.hypot((5 - column) / 6.5, (row - 3.4) / 5);
            if (random() > 0.12 + near * 0.95) continue;
            const isEye = row === 3 && column === 3;
            const ink = isEye ? 2 : row > 5 ? 1 : 0;
            for (const at of column === 5 ? [5] : [column, 10 - column])
                inks[ink] += box(left + at * side, top + row * side, side + 0.2, side + 0.2);
        }
    return inks;
};

/// Rings around a corner or an edge.
const rings: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    const x = width * [0, 0.5, 1][whole(random, 0, 2)], y = height * whole(random, 0, 1);
    const count = whole(random, 5, 9), step = (Math.hypot(width, height) * 0.95) / count;
    for (let i = 1; i <= count; ++i) inks[i % 3] += ring(x, y, i * step, (i - 0.62) * step);
    return inks;
};

/// Scales of arcs, row over row.
const scales: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    const columns = whole(random, 2, 3), r = width / columns / 2;
    for (let row = 1; row <= height / r + 1; ++row)
        for (let column = 0; column <= columns; ++column) {
            const x = (column * 2 + (row % 2)) * r, y = row * r;
            for (const [at, part] of [1, 0.62, 0.28].entries()) {
                const outer = r * part, inner = r * (part - 0.2);
                inks[at] += path`M${x - outer} ${y}a${outer} ${outer} 0 0 1 ${2 * outer} 0h${inner - outer}`
                    + path`a${inner} ${inner} 0 0 0 ${-2 * inner} 0z`;
            }
        }
    return inks;
};

/// A planet with its ring and moons.
const planet: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    const r = Math.min(width, height) * (0.24 + random() * 0.08), x = width / 2, y = height / 2;
    const reach = r * 1.6, flat = r * 0.42;
    inks[0] = disc(x, y, r);
    inks[1] = path`M${x - r} ${y}a${r} ${r} 0 0 0 ${2 * r} 0a${r} ${r * 0.45} 0 0 1 ${-2 * r} 0z`;
    inks[2] = path`M${x - reach} ${y}a${reach} ${flat} 0 0 0 ${2 * reach} 0h${-r * 0.22}`
        + path`a${reach - r * 0.22} ${flat * 0.62} 0 0 1 ${-2 * reach + r * 0.44} 0z`;
    for (let moon = whole(random, 2, 5); moon > 0; --moon) {
        const angle = random() * Math.PI * 2, far = r * (1.35 + random() * 0.5);
        inks[2] += disc(x + Math.cos(angle) * far, y + Math.sin(angle) * far, r * (0.05 + random() * 0.09));
    }
    return inks;
};

/// Ranges of hills, one before the other.
const hills: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    inks[0] += disc(width * (0.2 + random() * 0.6), height * 0.28, height * 0.13);
    for (let range = 0; range < 3; ++range) {
        const base = height * (0.42 + range * 0.2), step = width / whole(random, 2, 4);
        let ridge = path`M0 ${height}V${base}`;
        for (let x = 0; x < width; x += step) {
            const peak = height * (0.1 + random() * 0.16), valley = base + (random() - 0.5) * height * 0.08;
            ridge += path`l${step / 2} ${-peak}L${x + step} ${valley}`;
        }
        inks[[1, 2, 0][range]] += ridge + path`V${height}z`;
    }
    return inks;
};

/// Dots that grow from one side to the other.
const dots: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    const columns = whole(random, 7, 10), side = width / columns, angle = random() * Math.PI * 2;
    const rows = Math.ceil(height / side);
    for (let row = 0; row < rows; ++row)
        for (let column = 0; column < columns; ++column) {
            const x = column / columns - 0.5, y = row / rows - 0.5;
            const along = (x * Math.cos(angle) + y * Math.sin(angle)) * 1.1 + 0.5;
            const r = side * 0.52 * Math.min(1, Math.max(0, along));
            if (r > 0.6) inks[along > 0.72 ? 1 : 0] += disc((column + 0.5) * side, (row + 0.5) * side, r);
        }
    return inks;
};

/// Bars of a scale, or of a city at night.
const bars: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    const count = whole(random, 6, 11), step = width / count;
    for (let i = 0; i < count; ++i) {
        const tall = height * (0.25 + random() * 0.7);
        inks[whole(random, 0, 2)] += box(i * step, height - tall, step + 0.2, tall);
    }
    return inks;
};

/// Traces on a board.
const traces: Motif = (random, width, height) => {
    const inks: Inks = ['', '', ''];
    const count = whole(random, 6, 9), step = width / count, thick = step * 0.3;
    for (let i = 0; i < count; ++i) {
        const x = (i + 0.5) * step, turn = height * (0.2 + random() * 0.5);
        const aside = (whole(random, 0, 1) * 2 - 1) * step;
        const ink = whole(random, 0, 1), end = x + aside < 0 || x + aside > width ? x : x + aside;
        const t = thick / 2, slant = Math.abs(end - x);
        inks[ink] += box(x - t, turn, thick, height - turn)
            + path`M${x - t} ${turn}L${end - t} ${turn - slant}h${thick}L${x + t} ${turn}z`;
        inks[2] += disc(end, turn - slant, thick * 0.95);
    }
    return inks;
};

/// Stairs up to a ball.
const stairs: Motif = (random, width, height) => {
    const count = whole(random, 5, 7), step = width / count, rise = (height * 0.8) / count, isRising = random() < 0.5;
    const x = isRising ? 0 : width, along = isRising ? step : -step;
    const edge = path`v${-rise}h${along}`.repeat(count);
    const lip = rise * 0.3;
    return [
        path`M${x} ${height}` + edge + path`V${height}z`,
        path`M${x} ${height + lip}` + edge + path`V${height + lip}z`,
        disc((isRising ? 0.24 : 0.76) * width, height * 0.28, step * 0.7),
    ];
};

export const motifs: Record<string, Motif[]> = {
    Games: [creature, sun, hills, planet, tiles, stairs, rings, scales, dots],
    Emulators: [traces, tiles, rings, scales, creature],
    Tools: [bars, dots, traces, tiles],
};
