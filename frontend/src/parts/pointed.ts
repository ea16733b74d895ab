// The game on which the player pressed the right mouse button, or the keyboard's key for it.
import {signal} from '@preact/signals';

export interface Pointed {
    gameId: string;
    x: number;
    y: number;
}

export const pointed = signal<Pointed | null>(null);

/// Once the button is up: letting go of it would close what opens before. Of a quick tap nobody hears that, so after a
/// moment it opens anyway, and again if the button was only held.
export const pointAt = (gameId: string) => (event: MouseEvent) => {
    const {clientX: x, clientY: y, buttons} = event;
    const open = () => void (pointed.value = {gameId, x, y});
    event.preventDefault();
    if (!buttons) return open();
    const soon = setTimeout(open, 250), ended = new AbortController();
    const end = () => {
        clearTimeout(soon);
        ended.abort();
    };
    addEventListener('pointerdown', end, ended);
    addEventListener('pointerup', () => {
        end();
        setTimeout(open);
    }, ended);
};
