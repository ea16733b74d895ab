import {render} from 'preact';
import {Empty} from './controls';
import './absent.css';

/// A window whose feature is still to come says so.
export function showAbsent(what: string) {
    render((
        <main class="absent">
            <Empty title={what}><p>This part of Tolvu is not available yet.</p></Empty>
        </main>
    ), document.body);
}
