// Titles and names of others stand in sentences of ours. Characters that turn the direction of what follows would turn
// our own words round, so no text is drawn with them. Scripts that run from right to left need none. Nor does any
// language put more than thirty marks on a letter: a few thousand keep the window busy for minutes.
import {Signal} from '@preact/signals';
import {Fragment, h, options, type ComponentChildren, type InputHTMLAttributes} from 'preact';

const others = options.vnode;
options.vnode = node => {
    const drawn = node as Drawn;
    if (drawn.type === null && typeof drawn.props === 'string') {              // a text, not an element
        drawn.props = drawn.props.replace(/[\u202a-\u202e\u2066-\u2069]/g, '').replace(/(\p{M}{30})\p{M}+/gu, '$1');
        const parts = partsOf(drawn.props as string);
        if (parts.length > 1) Object.assign(drawn, {type: Fragment, props: {children: parts}});
    }
    // Or the end of a long line from right to left, where the player writes, would lie out of sight.
    if (drawn.type === 'input' && (drawn.props as Field).type === 'text') (drawn.props as Field).dir = 'auto';
    others?.(node);
};

interface Drawn {
    type: unknown;
    props: unknown;
}

type Field = InputHTMLAttributes<HTMLInputElement>;

const most = 300, characters = new Intl.Segmenter();

/// Behind a blank, else between two characters as people see them: a family can be one of many signs. Signs that are
/// joined without end are parted all the same.
function endOfPart(text: string) {
    const blank = Math.max(text.lastIndexOf(' ', most - 1), text.lastIndexOf('\n', most - 1));
    return blank + 1 || characters.segment(text).containing(most)!.index || /^[^]{150}/u.exec(text)![0].length;
}

/// Where directions mix, the time that the window needs for a text grows with the square of its length, and for each
/// line that a word fills it tries all the rest. So a text comes in parts, and where one ends within a word, this may
/// break. That adds no character to what is copied.
function partsOf(text: string): ComponentChildren[] {
    const parts: ComponentChildren[] = [];
    let at = 0;
    while (text.length - at > most) {
        const part = text.slice(at, at + endOfPart(text.slice(at, at + 2 * most)));
        parts.push(part, !/[ \n]$/.test(part) && h('wbr', null));
        at += part.length;
    }
    return [...parts, text.slice(at)];
}

// A signal among the texts would write its next value past all that.
Object.defineProperty(Signal.prototype, 'type', {value: ({data}: {data: Signal<ComponentChildren>}) => data.value});
