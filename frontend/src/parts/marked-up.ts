// Texts as people and developers write them: the common part of Markdown, read without trusting it. A stranger also
// chooses how long a text is, so each step here goes through it once, from left to right.

export type Block =
    | {kind: 'heading' | 'text' | 'code'; text: string}
    /// The first item's number, where they are counted.
    | {kind: 'list'; items: string[]; first?: number};

/// Plain text, or a part of it that is marked.
export type Piece = string | {kind: 'strong' | 'code'; text: string} | {kind: 'link'; text: string; to: string};

type Find = (what: string, from: number) => number;

/// Answers where something stands next, or Infinity. Whoever asks goes on to the right, so that the text is searched
/// once, however many marks wait for an end that never comes.
function finder(text: string): Find {
    const known = new Map<string, number>();
    return (what, from) => {
        let at = known.get(what) ?? -1;
        if (at < from) {
            at = text.indexOf(what, from);
            if (at < 0) at = Infinity;
            known.set(what, at);
        }
        return at;
    };
}

/// Where the parts of "[words](address)" end, if it begins here.
function bracketsAt(at: number, text: string, find: Find) {
    const words = find(']', at + 1), address = text[words + 1] === '(' ? find(')', words + 2) : Infinity;
    return address < Infinity ? {words, address} : undefined;
}

/// Where something ends that is no text: a picture, and a comment or a tag where there may be some.
function endOfOther(mark: string, at: number, find: Find, text: string): number {
    if (mark === '![') return (bracketsAt(at + 1, text, find)?.address ?? Infinity) + 1;
    return mark === '<!--' ? find('-->', at + 4) + 3 : find('>', at + 2) + 1;
}

/// Text and code in turn, beginning with text.
function partsOf(text: string, hasTags: boolean): string[] {
    const find = finder(text), parts = [''], marks = hasTags ? /^```.*|!\[|<!--|<\/?[a-z]/gim : /^```.*|!\[/gm;
    let begin = 0;
    const take = (to: number) => void (parts[parts.length - 1] += text.slice(begin, to));
    for (let found; (found = marks.exec(text));) {
        const {0: mark, index} = found, isFence = mark.startsWith('```');
        if (!isFence && parts.length % 2 === 0) continue;     // code stays as it is
        const end = isFence ? marks.lastIndex : endOfOther(mark, index, find, text);
        if (end === Infinity || !isFence && mark !== '<!--' && end > find('\n```', index)) continue;
        take(index);
        if (isFence) parts.push('');
        marks.lastIndex = begin = end;
    }
    take(text.length);
    return parts;
}

/// A heading may end as it began.
function heading(text: string): Block {
    let end = text.length;
    while (text[end - 1] === '#') --end;
    return {kind: 'heading', text: text.slice(0, end).trimEnd()};
}

const isRule = (line: string) => /^([-*_=]\s*){3}/.test(line) && !/[^-*_=\s]/.test(line);

function readLines(text: string, blocks: Block[]) {
    let isOpen = false;
    for (const whole of text.split('\n')) {
        const last = blocks.at(-1), line = whole.trim();
        const title = /^ {0,3}#{1,6}\s+/.exec(whole), item = /^\s*(?:[-*+]|(\d{1,9})[.)])\s+/.exec(whole);
        if (title) {
            blocks.push(heading(whole.slice(title[0].length)));
        } else if (item) {
            const [mark, number] = item, text = whole.slice(mark.length);
            if (last?.kind === 'list' && 'first' in last === !!number) last.items.push(text);
            else blocks.push({kind: 'list', items: [text], ...number && {first: Number(number)}});
        } else if (line && !isRule(line)) {
            if (isOpen && last?.kind === 'text') last.text += `\n${line}`;
            else if (isOpen && last?.kind === 'list') last.items.push(`${last.items.pop()} ${line}`);
            else blocks.push({kind: 'text', text: line});
        }
        isOpen = !title && line !== '';
    }
}

/// Pictures are left out, and so are comments and tags where a text may have them.
export function blocksOf(text: string, hasTags = true): Block[] {
    const blocks: Block[] = [];
    const parts = partsOf(text.replace(/\r/g, '').replace(/[\u2028\u2029]/g, '\n'), hasTags);
    for (const [at, part] of parts.entries()) {
        if (at % 2) blocks.push({kind: 'code', text: part.replace(/^\n|\n$/g, '')});
        else readLines(part, blocks);
    }
    return blocks;
}

/// A sentence may end with an address.
function bareAddress(at: number, mark: string): [piece: Piece, end: number] {
    let {length} = mark;
    while ('.,;:!?\'"]'.includes(mark[length - 1])) --length;
    const to = mark.slice(0, length), text = to.replace(/^https?:\/\/(www\.)?/, '');
    return [text ? {kind: 'link', text, to} : to, at + length];
}

/// What a mark begins, and where that ends.
function markedAt(at: number, mark: string, text: string, find: Find): [piece: Piece, end: number] | undefined {
    if (mark.startsWith('http')) return bareAddress(at, mark);
    if (mark === '[') {
        const ends = bracketsAt(at, text, find), address = /https?:[^)\s]+/y;
        address.lastIndex = ends ? ends.words + 2 : text.length;
        const to = address.exec(text)?.[0];
        const words = text.slice(at + 1, ends?.words);        // none, where they were a picture
        return ends && to ? [words && {kind: 'link', text: words, to}, ends.address + 1] : undefined;
    }
    const begin = at + mark.length, end = find(mark, mark === '`' ? begin : begin + 1);
    return end > begin && end < Infinity
        ? [{kind: mark === '`' ? 'code' : 'strong', text: text.slice(begin, end)}, end + mark.length] : undefined;
}

/// The marks within a block's text.
export function piecesOf(text: string): Piece[] {
    const find = finder(text), marks = /\*\*|__|`|\[|https?:\/\/[^\s<>)]+/g, pieces: Piece[] = [];
    let begin = 0;
    for (let found; (found = marks.exec(text));) {
        const marked = markedAt(found.index, found[0], text, find);
        if (!marked) continue;
        pieces.push(text.slice(begin, found.index), marked[0]);
        marks.lastIndex = begin = marked[1];
    }
    return [...pieces, text.slice(begin)];
}
