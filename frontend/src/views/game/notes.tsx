import {useLayoutEffect} from 'preact/hooks';
import {invoke} from '../../core/api';
import type {ArtworkRole} from '../../core/records';
import {changeRecord, choose, pictureOf} from '../../core/state';
import {OwnPicture} from '../../cover/own-picture';
import type {Game} from '../../library/games';
import {notes, open} from '../../library/notebook';
import {Button} from '../../parts/button';
import {Select, Setting} from '../../parts/controls';
import {Icon} from '../../parts/icon';
import {Text} from '../../parts/typed-fields';
import {backlogNames} from '../collection-form';
import {GameCollections} from './collections';
import './notes.css';

const roles: [ArtworkRole, string][] =
    [['card', 'Cover'], ['hero', 'Banner'], ['background', 'Background'], ['logo', 'Logo']];

function Picture({gameId, role, name}: {gameId: string; role: ArtworkRole; name: string}) {
    const own = pictureOf(gameId, role);
    return (
        <figure>
            <Button icon={own ? undefined : 'picture'} aria-label={`Choose: ${name}`} title="Choose a picture"
                act={() => invoke('choose_cover', {gameId, role})}>
                {own && <OwnPicture address={own}><Icon name="picture" /></OwnPicture>}
            </Button>
            <figcaption>
                {name}
                {own && (
                    <Button kind="quiet" icon="close" aria-label={`Reset: ${name}`} title="Use the usual one"
                        act={() => changeRecord(() => invoke('reset_local_artwork', {gameId, role}))} />
                )}
            </figcaption>
        </figure>
    );
}

/// What was written in the overlay, which the account keeps for all of the player's computers.
function NotedWhilePlaying({gameId}: {gameId: string}) {
    useLayoutEffect(() => void open(gameId), [gameId]);
    return notes.value && (
        <section>
            <h2>Noted while playing</h2>
            <p class="noted">{notes}</p>
        </section>
    );
}

/// "racing, short" as the player types it.
const tagsOf = (text: string) => text.split(',').map(tag => tag.trim()).filter(Boolean);

export function GameNotes({game}: {game: Game}) {
    const {id, choices} = game;
    return (
        <div class="columns">
            <div>
                <section>
                    <h2>Notes</h2>
                    <Text isLong label="Notes" limit={4000} value={choices.notes} change={notes => choose(id, {notes})}
                        placeholder="Where you were, what to try next" />
                    <small>For this page. What you note in the overlay has a place of its own.</small>
                </section>
                <NotedWhilePlaying gameId={id} />
                <section>
                    <h2>Pictures of your own</h2>
                    <div class="pictures">
                        {roles.map(([role, name]) => <Picture key={role} gameId={id} role={role} name={name} />)}
                    </div>
                </section>
            </div>
            <div class="settings">
                <Setting label="State">
                    <Select label="State" value={choices.backlog} change={backlog => choose(id, {backlog})}
                        options={[['', 'None'], ...backlogNames.slice(1)]} />
                </Setting>
                <Setting label="Tags" hint="With commas between them">
                    <Text label="Tags" value={choices.tags.join(', ')}
                        change={text => choose(id, {tags: tagsOf(text)})} />
                </Setting>
                <Setting label="Shown title">
                    <Text label="Shown title" limit={80} value={choices.artwork?.title ?? ''} placeholder={game.title}
                        change={title => changeRecord(() => invoke('set_local_game_title', {gameId: id, title}))} />
                </Setting>
                <section>
                    <h2>Collections</h2>
                    <GameCollections game={game} />
                </section>
            </div>
        </div>
    );
}
