// Whoever goes by the keyboard sees where they are, and always has a place to go on from.
const {classList} = document.documentElement;
addEventListener('keydown', () => classList.add('by-keyboard'), true);
addEventListener('pointerdown', () => classList.remove('by-keyboard'), true);

export const isByKeyboard = () => classList.contains('by-keyboard');
export const isTyping = () => !!document.activeElement?.matches('input, textarea, select');

export const nextFrame = () => new Promise(requestAnimationFrame);

/// What had the focus when a dialog took it.
const openers = new WeakMap<Element, Element>();

export const rememberOpener = (dialog: Element) => void openers.set(dialog, document.activeElement!);

/// For a button that may be gone or closed once its work is done: the next Tab then leads to what took its place, such
/// as the next row of a list.
export function placeOf(button: Element) {
    const around: HTMLElement[] = [];
    for (let at = button.parentElement; at; at = (openers.get(at) ?? at).parentElement) around.push(at);
    const places = around.map((one, at) => [...one.children].indexOf(around[at - 1]));
    return async () => {
        await nextFrame();
        const isUsable = button.isConnected && !button.matches(':disabled');
        if (isUsable || ![document.body, button].includes(document.activeElement!)) return;
        const at = around.findIndex(one => one.isConnected), left = around[at];
        const next = left.children[places[at]] as HTMLElement | undefined ?? left;
        next.tabIndex = -1;
        next.focus({preventScroll: true});
    };
}
