// Release notes as their developers write them: the common part of Markdown, shown without trusting it.
import type {ComponentChildren} from 'preact';
import './release-notes.css';

export type Block =
    | {kind: 'heading' | 'text' | 'code'; text: string}
    /// The first item's number, where they are counted.
    | {kind: 'list'; items: string[]; first?: number};

/// Splits notes into blocks. Pictures are left out, and so are comments and tags where notes may have them.
export function blocksOf(notes: string, hasTags = true): Block[] {
    const blocks: Block[] = [];
    const without = (what: RegExp, text: string) => (hasTags ? text.replace(what, '') : text);
    const clean = without(/<!--.*?-->/gs, notes.replace(/\r/g, '')).replace(/!\[[^\]]*\]\([^)]*\)/g, '');
    for (const [at, part] of clean.split(/^```.*$/m).entries()) {
        if (at % 2) {
            blocks.push({kind: 'code', text: part.replace(/^\n|\n$/g, '')});
            continue;
        }
        let isOpen = false;
        for (const line of without(/<\/?[a-z][^>]*>/gi, part).split('\n')) {
            const last = blocks.at(-1);
            const heading = /^ {0,3}#{1,6}\s+(.*?)\s*#*$/.exec(line);
            const item = /^\s*(?:[-*+]|(\d{1,9})[.)])\s+(.*)$/.exec(line);
            if (heading) {
                blocks.push({kind: 'heading', text: heading[1]});
            } else if (item) {
                const [, number, text] = item;
                if (last?.kind === 'list' && 'first' in last === !!number) last.items.push(text);
                else blocks.push({kind: 'list', items: [text], ...number && {first: Number(number)}});
            } else if (line.trim() && !/^\s*([-*_=]\s*){3,}$/.test(line)) {
                if (isOpen && last?.kind === 'text') last.text += `\n${line.trim()}`;
                else if (isOpen && last?.kind === 'list') last.items.push(`${last.items.pop()} ${line.trim()}`);
                else blocks.push({kind: 'text', text: line.trim()});
            }
            isOpen = !heading && line.trim() !== '';
        }
    }
    return blocks;
}

const marks = /\*\*(.+?)\*\*|__(.+?)__|`([^`]+)`|\[([^\]]+)\]\((https?:[^)\s]+)[^)]*\)|(https?:\/\/[^\s<>)]+)/gs;

function inline(text: string): ComponentChildren[] {
    const shown: ComponentChildren[] = [];
    let end = 0;
    for (const found of text.matchAll(marks)) {
        const [whole, strong, alsoStrong, code, words, link, bare] = found;
        shown.push(text.slice(end, found.index));
        if (code) shown.push(<code>{code}</code>);
        else if (link) shown.push(<a href={link}>{words}</a>);
        else if (bare) shown.push(<a href={bare}>{bare.replace(/^https?:\/\/(www\.)?/, '')}</a>);
        else shown.push(<strong>{strong ?? alsoStrong}</strong>);
        end = found.index + whole.length;
    }
    return [...shown, text.slice(end)];
}

function List({items, first}: {items: string[]; first?: number}) {
    const shown = items.map(item => <li>{inline(item)}</li>);
    return first === undefined ? <ul>{shown}</ul> : <ol start={first}>{shown}</ol>;
}

export function ReleaseNotes({notes, hasTags}: {notes: string; hasTags?: boolean}) {
    return (
        <div class="notes">
            {blocksOf(notes, hasTags).map((block, at) => {
                if (block.kind === 'list') return <List key={at} {...block} />;
                if (block.kind === 'heading') return <h3 key={at}>{inline(block.text)}</h3>;
                return block.kind === 'code' ? <pre key={at}>{block.text}</pre> : <p key={at}>{inline(block.text)}</p>;
            })}
        </div>
    );
}
