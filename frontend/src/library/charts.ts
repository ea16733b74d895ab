// The community's charts, as they are published day by day.
import {invoke} from '../core/api';
import {calendarDay, list, optional, orNone, received, record, text} from '../core/received';
import type {Chart, ChartDay, ChartKind, ChartPeriod, ChartRow} from '../core/records';

interface Which {
    kind: ChartKind;
    period: ChartPeriod;
}

const publishedDay = record<ChartDay>({id: text, day: calendarDay});
const row = record<ChartRow>({
    project: record<ChartRow['project']>({id: text, title: text, url: text, thumbnail: text, repo: optional(text)}),
    releases: list(record<ChartRow['releases'][number]>({tag: text, publishedAt: text})),
});

const pictures = new Map<string, string>();

/// The picture that a chart names for a project. It is kept: a row is drawn anew whenever it comes into sight.
export async function askThumbnail(thumbnail: string): Promise<string> {
    const picture = pictures.get(thumbnail) ?? await invoke('chart_thumbnail', {thumbnail});
    pictures.set(thumbnail, picture);
    return picture;
}

/// The latest day comes first.
export const askDays = async (which: Which) => received<{items: ChartDay[]}>(
    await invoke('chart_request', {action: 'history', ...which}), {items: list(publishedDay)}).items;

/// A published chart, or the latest. None before the first is published: then nothing else of the answer counts.
export async function askChart(which: Which, snapshot: string): Promise<Chart | null> {
    const answer = await invoke('chart_request', {action: 'document', ...which, ...(snapshot && {snapshot})});
    if ((answer as {available?: unknown} | null)?.available !== true) return null;
    return received<Chart>(answer, {
        snapshot: publishedDay, document: record({rows: list(row)}),
        previousDocument: orNone(record({day: calendarDay, rows: list(row)})),
    });
}
