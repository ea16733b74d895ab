import {useSignal} from '@preact/signals';
import {useRef} from 'preact/hooks';
import {askFriends, askPeople} from '../chat/answers';
import {Avatar} from '../chat/avatar';
import {useAnswer} from '../core/answer';
import {invoke} from '../core/api';
import {ago, joined} from '../core/words';
import {Cover} from '../cover/cover';
import {GameField} from '../game-parts/game-field';
import {gameOf} from '../library/games';
import {Button} from '../parts/button';
import {attempt} from '../parts/refusal';
import {people} from './areas';
import {cards, lookAtCards} from './cards';
import type {Item} from './items';
import {OwnProfile} from './own-profile';
import {ChoosePicture, usePicture} from './pictures';
import {changeBeside} from './texts';
import './person.css';

const mostGames = 6;

/// Whatever else there is between them is settled in Friends & Chat, where one also writes.
function Contact({handle, name}: {handle: string; name: string}) {
    const relation = async () => (await askPeople('lookup', {handle}))[0]?.relation ?? 'none';
    const {answer, look} = useAnswer(relation, [handle], 60);
    const open = () => invoke('open_friends_chat', {target: {screen: 'messages', handle}});
    const ask = () => askFriends('send', {handle}).finally(look);
    return (
        <>
            <Button icon="chat" act={open}>Message</Button>
            {answer.value === 'none' && <Button icon="plus" act={ask}>Add as friend</Button>}
            {answer.value === 'outgoing' && <small role="status">You asked {name} to be friends.</small>}
        </>
    );
}

function Face({item}: {item: Item}) {
    const {id, title, about, mine} = item, picture = usePicture(item, 'avatar');
    return (
        <div class="face">
            {picture ? <img src={picture} alt={title} /> : <Avatar handle={id} name={title} />}
            <div>
                {about && <p>{about}</p>}
                <div class="buttons">
                    {mine ? (
                        <>
                            <ChoosePicture item={item} kind="avatar" />
                            <a class="button quiet" href="#/marketplace/media">Your media</a>
                        </>
                    ) : <Contact handle={id} name={title} />}
                </div>
            </div>
        </div>
    );
}

/// The service takes them all at once, so each choice begins with what came of the one before it.
const show = (id: string, choose: (games: string[]) => string[]) =>
    changeBeside(people, 'choose', id, ({games}) => ({games: choose(games ?? [])}));

/// The games that somebody chose to show. Nobody's playing is told here unasked.
function Games({item: {id, games, mine}}: {item: Item}) {
    const isChoosing = useSignal(false), section = useRef<HTMLElement>(null), shown = games ?? [];
    if (!shown.length && !mine) return null;
    const add = (gameId: string) =>
        void (gameId && attempt(section.current!, () => show(id, games => [...new Set([...games, gameId])])));
    return (
        <section ref={section}>
            <h2>
                Favourite games
                {mine && (
                    <Button onClick={() => (isChoosing.value = !isChoosing.value)}>
                        {isChoosing.value ? 'Done' : 'Choose…'}
                    </Button>
                )}
            </h2>
            {!shown.length && <p>Choose up to six games that others see here.</p>}
            <ul class="favourites">
                {shown.map(gameId => {
                    const {title, category} = gameOf(gameId);
                    return (
                        <li key={gameId}>
                            <a href={`#/game/${gameId}`} aria-label={title} data-hint={title}>
                                <Cover id={gameId} title={title} category={category} />
                            </a>
                            {isChoosing.value && (
                                <Button icon="close" aria-label={`Take ${title} away`}
                                    act={() => show(id, games => games.filter(one => one !== gameId))} />
                            )}
                        </li>
                    );
                })}
            </ul>
            {isChoosing.value && shown.length < mostGames && <GameField label="Another game" gameId="" choose={add} />}
        </section>
    );
}

function Cards() {
    const {refusal, look} = useAnswer(lookAtCards, []);
    return (
        <section>
            <h2>Cards</h2>
            {refusal.value && <p role="alert">{refusal} <Button kind="quiet" act={look}>Try again</Button></p>}
            {cards.value?.length === 0 && <p>Each time you play for a while, you find one.</p>}
            <ul class="cards">
                {cards.value?.map(({id, title, about, projectId, at}) => {
                    const game = projectId ? gameOf(projectId) : null;
                    return (
                        <li key={id}>
                            {game && <Cover id={game.id} title={game.title} category={game.category} />}
                            <strong>{title}</strong>
                            <span>{about}</span>
                            <small>{joined(' · ', game?.title, at ? ago(at) : '')}</small>
                        </li>
                    );
                })}
            </ul>
        </section>
    );
}

/// What a person's page has besides what they wrote and the guestbook.
export function Person({item}: {item: Item}) {
    return (
        <>
            <Face item={item} />
            <Games item={item} />
            {item.mine && <OwnProfile title="Pictures and films" />}
            {item.mine && <Cards />}
        </>
    );
}
