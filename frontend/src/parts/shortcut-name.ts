// The keys that open the overlay, as a player reads them.
import type {OverlayShortcut} from '../core/records';

const names: Record<OverlayShortcut, string> = {
    'ctrl-shift-k': 'Ctrl + Shift + K',
    'ctrl-shift-o': 'Ctrl + Shift + O',
    'alt-shift-k': 'Alt + Shift + K',
};
export const shortcuts = Object.entries(names) as [OverlayShortcut, string][];
export const shortcutName = (keys: OverlayShortcut) => names[keys];
