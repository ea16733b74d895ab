// Titles and names of others stand in sentences of ours. Characters that turn the direction of what follows would turn
// our own words round, so no text is drawn with them. Scripts that run from right to left need none. Nor does any
// language put more than thirty marks on a letter: a few thousand keep the window busy for minutes.
import {Signal} from '@preact/signals';
import {options, type ComponentChildren} from 'preact';

const others = options.vnode;
options.vnode = node => {
    const drawn = node as {type: unknown; props: unknown};
    if (drawn.type === null && typeof drawn.props === 'string')                // a text, not an element
        drawn.props = drawn.props.replace(/[\u202a-\u202e\u2066-\u2069]/g, '').replace(/(\p{M}{30})\p{M}+/gu, '$1');
    others?.(node);
};

// A signal among the texts would write its next value past all that.
Object.defineProperty(Signal.prototype, 'type', {value: ({data}: {data: Signal<ComponentChildren>}) => data.value});
