// Numbers and times as a player reads them.
import {signal} from '@preact/signals';

let ticking: ReturnType<typeof setInterval> | undefined;
/// Passes while something shows that reads it: what tells how long ago something was is drawn anew each minute.
const minute = signal(0, {
    watched: () => void (ticking = setInterval(() => ++minute.value, 60_000)),
    unwatched: () => clearInterval(ticking),
});
const thisMinute = () => (minute.value, Date.now());

/// Making the system's first format takes longer than drawing a page, so it waits until somebody reads a date.
let dates: Intl.DateTimeFormat | undefined, weekdays: Intl.DateTimeFormat | undefined;

/// Services also send what is no time: nothing is said of that.
const isTime = (time: number) => !isNaN(+new Date(time));

function day(time: number): string {
    dates ??= new Intl.DateTimeFormat('en-GB', {day: 'numeric', month: 'short', year: 'numeric'});
    return isTime(time) ? dates.format(time) : '';
}

export const clock = (time: number) => (isTime(time) ? timeOfDay(minutesInDay(time)) : '');

/// A date in words may have small letters between its parts.
const unixTime = (time: number | string) => (typeof time === 'string' ? Date.parse(time.toUpperCase()) : time);

/// A time that was stored while the clock was ahead counts as now.
export const noLaterThanNow = (time: number) => Math.min(time, Date.now());

/// Letters that are typed as others, but are none of these with an accent.
const typedAs: Record<string, string> = {ı: 'i', ς: 'σ', ł: 'l', ß: 'ss', ø: 'o', đ: 'd', æ: 'ae', œ: 'oe'};
const typedOtherwise = new RegExp(`[${Object.keys(typedAs).join('')}]`, 'g');

/// How texts are compared: without accents, in small letters. Accents that stand alone go first: a long row of them would
/// be put in order letter by letter.
export const folded = (text: string) =>
    text.replace(/\p{M}/gu, '').normalize('NFD').replace(/\p{M}/gu, '').toLowerCase()
        .replace(typedOtherwise, letter => typedAs[letter]);

/// A letter of a script that runs from right to left.
const fromRight = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/// Where a text begins: its first letter tells.
export const directionOf = (text: string) => (fromRight.test(/\p{L}/u.exec(text)?.[0] ?? '') ? 'rtl' : 'ltr');

/// A name that runs from right to left would take along a number that stands beside it.
const apart = (text: string) => (fromRight.test(text) ? `\u200e${text}\u200e` : text);

/// Those of the texts that there are, one after the other. No line begins with the dot that divides them.
export function joined(between: string, ...texts: (string | false | undefined)[]): string {
    const there = texts.filter(text => !!text) as string[], isList = there.length > 1 && /\S/.test(between);
    return (isList ? there.map(apart) : there).join(between.replace(' ·', '\u00a0·'));
}

export const count = (value: number, singular: string, plural = `${singular}s`) =>
    `${value < 1000 ? value : value.toLocaleString('en')} ${value === 1 ? singular : plural}`;

export function size(bytes: number): string {
    const units = [bytes === 1 ? 'byte' : 'bytes', 'KB', 'MB', 'GB', 'TB'];
    let unit = 0;
    for (; bytes >= 1000 && unit < units.length - 1; ++unit) bytes /= 1000;
    return `${unit < 2 || bytes >= 100 ? Math.round(bytes) : Math.round(bytes * 10) / 10} ${units[unit]}`;
}

/// The core's sentence, and the file that it means: nobody finds that among thousands.
export function naming(sentence: string, file: string | false = ''): string {
    return file ? `${sentence} (${path(file.length > 300 ? `…${file.slice(-300)}` : file)})` : sentence;
}

const mayBreak = '\u200e\u200b';
/// A path that breaks after its slashes only. Its folders stand one after the other in scripts that run from right to
/// left, too.
export const path = (text: string) => text.replace(/[\\/]/g, `$&${mayBreak}`);
/// What a page shows, with its paths as they lead somewhere.
export const withRealPaths = (text: string) => text.replaceAll(mayBreak, '');

/// Time played or to wait: "40 s", "12 min", "3 h 20 min", "48 h".
export function duration(seconds: number): string {
    if (seconds < 60) return `${Math.round(seconds)} s`;
    const minutes = Math.round(seconds / 60);
    if (minutes < 60) return `${minutes} min`;
    const hours = Math.floor(minutes / 60), rest = minutes % 60;
    return rest && hours < 10 ? `${hours} h ${rest} min` : `${Math.round(minutes / 60)} h`;
}

/// A place in a film, or a running timer: "1:05".
export const position = (seconds: number) =>
    `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`;

export function ago(when: number | string, now = thisMinute()): string {
    const time = unixTime(when), days = daysBefore(now, time);
    if (days <= 0) return now - time < 60_000 ? 'just now' : `today, ${clock(time)}`;
    if (days === 1) return `yesterday, ${clock(time)}`;
    return days < 7 ? `${days} days ago` : day(time);
}

/// As the clock shows it: not every day has 24 hours.
export const atTimeOfDay = (time: number, minutes: number) => new Date(time).setHours(0, minutes, 0, 0);
export const startOfDay = (time: number) => atTimeOfDay(time, 0);
export const minutesInDay = (time: number) => new Date(time).getHours() * 60 + new Date(time).getMinutes();
/// Of the day that comes so many days later.
export const startOfDayIn = (days: number, now = Date.now()) => startOfDay(startOfDay(now) + (days + .5) * 86_400_000);

/// Rounded, for not every day has 24 hours.
const daysBefore = (now: number, time: number) => Math.round((startOfDay(now) - startOfDay(time)) / 86_400_000);

/// Minutes after midnight, as a clock shows them.
export const timeOfDay = (minutes: number) =>
    `${String(Math.floor(minutes / 60)).padStart(2, '0')}:${String(minutes % 60).padStart(2, '0')}`;

export function dayName(time: number, now = thisMinute()): string {
    const days = daysBefore(now, time);
    return days <= 0 ? 'Today' : days === 1 ? 'Yesterday' : day(time);
}

export const date = (time: number | string) => day(unixTime(time));

/// A day that is near: "Sun 14 Dec".
export function weekday(time: number): string {
    weekdays ??= new Intl.DateTimeFormat('en-GB', {weekday: 'short', day: 'numeric', month: 'short'});
    return isTime(time) ? weekdays.format(time).replace(',', '') : '';
}

/// At midnight only the day is meant.
export const appointment = (time: number) =>
    joined(', ', weekday(time), time !== startOfDay(time) && clock(time));
