// Release notes as their developers write them: the common part of Markdown, shown without trusting it.
import type {ComponentChildren} from 'preact';
import './release-notes.css';

export type Block =
    | {kind: 'heading' | 'text' | 'code'; text: string}
    | {kind: 'list'; items: string[]};

/// Splits notes into blocks. Pictures, comments and tags are left out.
export function blocksOf(notes: string): Block[] {
    const blocks: Block[] = [];
    const clean = notes.replace(/\r/g, '').replace(/<!--.*?-->/gs, '').replace(/!\[[^\]]*\]\([^)]*\)/g, '');
    for (const [at, part] of clean.split(/^```.*$/m).entries()) {
        if (at % 2) {
            blocks.push({kind: 'code', text: part.replace(/^\n|\n$/g, '')});
            continue;
        }
        let isOpen = false;
        for (const line of part.replace(/<\/?[a-z][^>]*>/gi, '').split('\n')) {
            const last = blocks.at(-1);
            const heading = /^ {0,3}#{1,6}\s+(.*?)\s*#*$/.exec(line), item = /^\s*(?:[-*+]|\d+[.)])\s+(.*)$/.exec(line);
            if (heading) {
                blocks.push({kind: 'heading', text: heading[1]});
            } else if (item) {
                if (last?.kind === 'list') last.items.push(item[1]);
                else blocks.push({kind: 'list', items: [item[1]]});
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

export function ReleaseNotes({notes}: {notes: string}) {
    return (
        <div class="notes">
            {blocksOf(notes).map((block, at) => {
                if (block.kind === 'list') return <ul key={at}>{block.items.map(item => <li>{inline(item)}</li>)}</ul>;
                if (block.kind === 'heading') return <h3 key={at}>{inline(block.text)}</h3>;
                return block.kind === 'code' ? <pre key={at}>{block.text}</pre> : <p key={at}>{inline(block.text)}</p>;
            })}
        </div>
    );
}
