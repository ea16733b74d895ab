import type {Person} from './answers';
import './avatar.css';

const colours = ['violet', 'amber', 'mint', 'blue', 'rose'];
const colourOf = (handle: string) => colours[[...handle].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % 5];

const initials = (name: string) => {
    const words = name.split(/\s+/).filter(Boolean);
    return [words[0], words.length > 1 && words.at(-1)].map(word => word && [...word][0]).filter(Boolean).join('');
};

/// The initials, and whether the person is there.
export function Avatar({handle, name, status}: Pick<Person, 'handle' | 'name'> & {status?: string}) {
    return (
        <span class={`avatar ${colourOf(handle)} ${status ?? 'offline'}`} aria-hidden="true">{initials(name)}</span>
    );
}
