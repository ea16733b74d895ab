import type {ComponentChildren} from 'preact';
import './file-list.css';

const most = 200;

/// Files that show when the player asks for them: the first ones of very many.
export function FileList({title, files}: {title: ComponentChildren; files: string[]}) {
    return (
        <details class="file-list">
            <summary>{title}</summary>
            <ul>
                {files.slice(0, most).map(file => <li key={file}>{file}</li>)}
                {files.length > most && <li>and {files.length - most} more</li>}
            </ul>
        </details>
    );
}
