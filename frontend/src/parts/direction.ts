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

/// Where directions mix, the time that the window needs for a text grows with the square of its length, and for each line
/// that a word fills it tries all the rest. So a text comes in parts, and where one ends within a word, this may break.
/// That adds no character to what is copied.
function partsOf(text: string): ComponentChildren[] {
    const parts = text.length > 300 ? text.match(/[^]{0,299}[ \n]|[^]{1,300}(?!\p{M})/gu)! : [text];
    return parts.flatMap((part, at) => (at && !/[ \n]$/.test(parts[at - 1]) ? [h('wbr', null), part] : part));
}

// A signal among the texts would write its next value past all that.
Object.defineProperty(Signal.prototype, 'type', {value: ({data}: {data: Signal<ComponentChildren>}) => data.value});
