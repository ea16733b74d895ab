// The game on which the player pressed the right mouse button, or the keyboard's key for it.
import {signal} from '@preact/signals';

export interface Pointed {
    gameId: string;
    x: number;
    y: number;
}

export const pointed = signal<Pointed | null>(null);

/// Once the button is up: letting go of it would close what opens before.
export const pointAt = (gameId: string) => (event: MouseEvent) => {
    const {clientX: x, clientY: y, buttons} = event;
    const open = () => void (pointed.value = {gameId, x, y});
    event.preventDefault();
    if (buttons) addEventListener('pointerup', () => setTimeout(open), {once: true});
    else open();
};
