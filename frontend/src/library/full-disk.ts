import {invoke, type Refusal} from '../core/api';
import {go} from '../core/route';

const least = 16_000_000;

/// The core refuses whatever it cannot write down, and does not tell why. Where the disk is full the player learns
/// that, and where to make room.
export async function withCause(refusal: Refusal): Promise<Refusal> {
    if (refusal.code !== 'not_written') return refusal;
    const storage = await invoke('library_storage').catch(() => null);
    const free = storage?.locations.find(({id}) => id === 'app')?.freeBytes ?? least;
    if (free >= least) return refusal;
    refusal.message += ' The disk is full.';
    refusal.remedy = {label: 'Make room', act: async () => go('/storage')};
    return refusal;
}
