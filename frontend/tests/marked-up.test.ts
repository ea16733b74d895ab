import {deepEqual, ok} from 'node:assert/strict';
import {test} from 'node:test';
import {blocksOf, piecesOf} from '../src/parts/marked-up';

test('release notes keep their text and lose everything that is not text', () => {
    const notes = '# New\r\n- one\r\n  and more\n- two\n\nPlain <b>text</b>\non two lines\n<!-- hidden\n-->\n---\n'
        + '```sh\nrun <it>\n```\n![shot](http://x/y.png)\n3. third\n4. fourth';
    deepEqual(blocksOf(notes), [
        {kind: 'heading', text: 'New'},
        {kind: 'list', items: ['one and more', 'two']},
        {kind: 'text', text: 'Plain text\non two lines'},
        {kind: 'code', text: 'run <it>'},
        {kind: 'list', items: ['third', 'fourth'], first: 3},
    ]);
    const written = 'Below <half, drink.\n\n> And then?';
    deepEqual(blocksOf(written, false).map(block => 'text' in block && block.text), written.split('\n\n'));
});

test('code stays as it is, whatever it shows', () => {
    const code = '<!-- a note -->\n![shot](x.png) <b>';
    deepEqual(blocksOf(`<!--\n\`\`\`\n-->Before\n\`\`\`\n${code}\n\`\`\`\nAfter a <b\n\`\`\`\n->`), [
        {kind: 'text', text: 'Before'}, {kind: 'code', text: code}, {kind: 'text', text: 'After a <b'},
        {kind: 'code', text: '->'},
    ]);
});

test('marks in a line are shown as they are meant, and what only looks like one as it was written', () => {
    const strong = (text: string) => ({kind: 'strong', text}), code = (text: string) => ({kind: 'code', text});
    const link = (text: string, to: string) => ({kind: 'link', text, to});
    const lines: Record<string, unknown[]> = {
        'a **b** __c__ `d`': ['a ', strong('b'), ' ', strong('c'), ' ', code('d')],
        '[a b](https://x.org/y "Title") c': [link('a b', 'https://x.org/y'), ' c'],
        'see https://www.x.org/y, or (http://z.org)':
            ['see ', link('x.org/y', 'https://www.x.org/y'), ', or (', link('z.org', 'http://z.org'), ')'],
        '**https://x.org/a** `b`': [strong('https://x.org/a'), ' ', code('b')],
        '[a](file:b) [c] ** `` [](d) e*f*': ['[a](file:b) [c] ** `` [](d) e*f*'],
        '[](https://x.org/badge) as in https://...': [' as in ', 'https://', '...'],
    };
    for (const [line, pieces] of Object.entries(lines)) deepEqual(piecesOf(line).filter(Boolean), pieces, line);
});

test('a long text is read in a moment, whatever a stranger fills it with', () => {
    const many = (text: string) => text.repeat(300_000 / text.length);
    const repeated = [
        '[', '![', '<a', '<!--', '**', '__ ', '`', '[x](https:a', '![x](', '](', 'https://', '- ', '```\n', '<a\n```\n',
    ];
    const texts = [
        ...repeated.map(many),
        `## x ${many('#')}x`, `- ${many(' ')}x\u2028y`, `#${many(' ')}x\u2028y`, `# a${many(' ')}b`,
        `---${many(' ')}x`, `${many('-')}x`, `${many('[')}](https:a`, `${many('[')}](https: a)`,
        `${many('[](https:').repeat(2)})`,
    ];
    for (const text of texts) {
        const begin = performance.now();
        for (const block of blocksOf(text)) (block.kind === 'list' ? block.items : [block.text]).forEach(piecesOf);
        const took = performance.now() - begin;
        ok(took < 5000, `${JSON.stringify(text.slice(0, 12))} took ${Math.round(took)} ms`);
    }
});
