import {signal} from '@preact/signals';
import {useMemo} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import type {Chart, ChartDay, ChartKind, ChartPeriod, ChartRow} from '../core/records';
import {isOffline} from '../core/state';
import {ago, date} from '../core/words';
import {Cover} from '../cover/cover';
import {sortOf} from '../game-parts/game-card';
import {projectOf} from '../library/catalogue';
import {askChart, askDays, askThumbnail} from '../library/charts';
import {gameOf} from '../library/games';
import {Choice, Empty, Progress, Select} from '../parts/controls';
import {Icon} from '../parts/icon';
import {Unshown} from '../parts/unshown';
import {Window} from '../parts/window';
import './discover-charts.css';

const kind = signal<ChartKind>('interest');
const period = signal<ChartPeriod>('7d');
/// The published chart that shows; none: the latest.
const snapshot = signal('');

const dayOf = (day: string) => date(`${day}T00:00`);              // as a day here, not as midnight far away

interface Ranked extends ChartRow {
    /// Its rank in the chart before; none when it is new there.
    before?: number;
}

function ranked({document, previousDocument}: Chart): Ranked[] {
    const before = new Map(previousDocument?.rows.map(({project}, at) => [project.id, at + 1]));
    return document.rows.map(row => ({...row, before: before.get(row.project.id)}));
}

function Change({rank, before}: {rank: number; before?: number}) {
    if (!before) return <small class="news">New</small>;
    const rise = before - rank;
    if (!rise) return <small>–</small>;
    return (
        <small class={rise > 0 ? 'good' : ''} aria-label={`${rise > 0 ? 'Up' : 'Down'} ${Math.abs(rise)}`}>
            <Icon name={rise > 0 ? 'up' : 'down'} />{Math.abs(rise)}
        </small>
    );
}

/// A project that the catalogue lacks shows the picture that the chart names for it, when that can be had.
function Thumbnail({project: {id, title, thumbnail}}: ChartRow) {
    const project = projectOf.value.get(id), isWanted = !project && !isOffline.value;
    const {answer: picture} = useAnswer(async () => isWanted && askThumbnail(thumbnail), [thumbnail, isWanted]);
    if (!picture.value) return <Cover id={id} title={title} category={project?.category ?? 'Games'} />;
    return <img class="cover" src={picture.value} alt="" decoding="async" onError={() => (picture.value = null)} />;
}

function Row({row, rank, isCompared}: {row: Ranked; rank: number; isCompared: boolean}) {
    const {project: {id, title, url, repo}, releases: [latest]} = row;
    const isKnown = projectOf.value.has(id), page = [url, repo].find(link => link?.startsWith('https:')) ?? undefined;
    return (
        <a class="charted" href={isKnown ? `#/game/${id}` : page}>
            <b>{rank}</b>
            {isCompared ? <Change rank={rank} before={row.before} /> : <i />}
            <Thumbnail key={id} {...row} />
            <span>
                <span dir="auto">{title}</span>
                <small dir="auto">{isKnown ? sortOf(gameOf(id)) : 'Not in your catalogue yet'}</small>
            </span>
            {latest && <span><span dir="auto">{latest.tag}</span><small>{ago(latest.publishedAt)}</small></span>}
        </a>
    );
}

/// Which chart it is, as far as the answer tells.
function about({transport, snapshot: {day}, previousDocument: before, cacheWarning}: Chart): string {
    if (transport.mode === 'cached') return `Saved copy of ${dayOf(day)}`;
    return cacheWarning ?? (before ? `Compared with ${dayOf(before.day)}` : 'The first of its kind');
}

function Days({days}: {days: ChartDay[]}) {
    const [latest, ...earlier] = days;
    return latest && (
        <Select label="Day" value={snapshot.value} change={id => (snapshot.value = id)}
            options={[['', dayOf(latest.day)], ...earlier.map(({id, day}) => [id, dayOf(day)] as const)]} />
    );
}

function choose<Value>(choice: {value: Value}) {
    return (value: Value) => {
        choice.value = value;
        snapshot.value = '';                                  // each chart has days of its own
    };
}

export function Charts() {
    const which = {kind: kind.value, period: period.value}, day = snapshot.value;
    const shared = `${which.kind} ${which.period} ${isOffline.value}`;
    const days = useAnswer(() => askDays(which), [shared]);
    const chart = useAnswer(() => askChart(which, day), [shared, day]), shown = chart.answer.value;
    const rows = useMemo(() => shown && ranked(shown), [shown]);
    return (
        <div class={`charts ${chart.isAsking.value ? 'waiting' : ''}`}>
            {shown && !chart.refusal.value && <small class="beside-tabs">{about(shown)}</small>}
            <div class="filters">
                <Choice label="Chart" value={kind.value} change={choose(kind)}
                    options={[['interest', 'Popular'], ['releases', 'New releases']]} />
                <Choice label="Period" value={period.value} change={choose(period)}
                    options={[['7d', '7 days'], ['30d', '30 days'], ['all', 'All time']]} />
                <Days days={days.answer.value ?? []} />
            </div>
            {chart.refusal.value ? (
                <Unshown title="This chart cannot be shown" {...chart} />
            ) : rows ? (
                <Window items={rows} least={0} gap={2} heightOf={() => 64} label="Chart"
                    draw={(row, at) => <Row row={row} rank={at + 1} isCompared={!!shown!.previousDocument} />} />
            ) : chart.isAsking.value ? <Progress label="The chart is on its way" /> : (
                <Empty title="No chart yet"><p>The first one is published when there is something to count.</p></Empty>
            )}
        </div>
    );
}
