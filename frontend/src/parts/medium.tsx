import type {UploadFile} from '../core/records';
import {Icon} from './icon';
import './medium.css';

/// A small picture of something that the player has sent, or what it is.
export function Medium({preview, kind}: {preview?: string | null; kind: UploadFile['kind']}) {
    return (
        <span class="medium">
            {preview ? <img src={preview} alt="" /> : <Icon name={kind === 'video' ? 'play' : 'picture'} />}
        </span>
    );
}
