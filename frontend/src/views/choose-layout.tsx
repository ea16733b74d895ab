import {useAnswer} from '../core/answer';
import {isSame} from '../core/equal';
import {count} from '../core/words';
import {lookAtAccount, ownCollections, sync, syncStatus, type Collections} from '../library/layout-sync';
import {Button} from '../parts/button';
import {ask, prepareClose, prepareQuestion} from '../parts/dialog';
import './choose-layout.css';

interface SideProps {
    title: string;
    own: Collections;
    /// Those of the other side: what is not the same there stands out.
    other: Collections;
    keep: () => Promise<unknown>;
}

function Side({title, own, other, keep}: SideProps) {
    return (
        <section>
            <h3>{title}</h3>
            <ul>
                {own.map(one => (
                    <li key={one.id} class={other.some(two => isSame(one, two)) ? '' : 'differs'}>
                        {one.name} <small>{one.rules ? 'fills by itself' : count(one.games.length, 'game')}</small>
                    </li>
                ))}
                {!own.length && <li><small>No collections</small></li>}
            </ul>
            <Button act={keep}>Keep this one</Button>
        </section>
    );
}

function Sides() {
    const {answer, refusal, look} = useAnswer(lookAtAccount, []);
    const here = ownCollections.value, there = answer.value?.collections;
    const keep = (side: 'use-device' | 'use-cloud') => async () => {
        const leave = prepareClose();
        const {state} = await sync(side, answer.value!.stamp);
        if (state === 'on') return leave();
        await look();
        throw new Error('Your account’s library has just changed. Look at both again.');
    };
    return (
        <>
            <p>It takes the place of the other one, with its shelves and view. No game is removed.</p>
            {refusal.value && <p role="alert">{refusal}</p>}
            {there && (
                <div class="sides">
                    <Side title="This PC" own={here} other={there} keep={keep('use-device')} />
                    <Side title="Your account" own={there} other={here} keep={keep('use-cloud')} />
                </div>
            )}
        </>
    );
}

/// Shows both sides of a library that is not the same here and on the player's account.
export const chooseLayout = () => ask('Which library do you want to keep?', <Sides />);

/// Turns it on. Only where both sides have something to lose does the player choose.
export async function startSync(pose = prepareQuestion()) {
    const {stamp, collections: there} = await lookAtAccount(), here = ownCollections.value;
    if (!syncStatus.value!.hasCloudLayout) await sync('use-device', stamp);
    else if (!here.length || isSame(here, there)) await sync('use-cloud', stamp);
    else pose('Your account has another library. Which one do you want to keep?', chooseLayout);
}
