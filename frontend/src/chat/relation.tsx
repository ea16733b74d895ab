import {Button} from '../parts/button';
import type {IconName} from '../parts/icon';
import type {Person} from './answers';
import {change} from './talk';

interface Relation {
    text: (name: string) => string;
    /// What the player can do about it.
    steps: [action: string, word: string, icon: IconName][];
}

/// With everybody who is no friend.
const relations: Partial<Record<Person['relation'], Relation>> = {
    incoming: {
        text: name => `${name} wants to be friends.`,
        steps: [['accept', 'Accept', 'check'], ['decline', 'Decline', 'close']],
    },
    outgoing: {text: name => `You asked ${name} to be friends.`, steps: [['cancel', 'Take back', 'close']]},
    none: {text: () => 'You are not friends yet.', steps: [['send', 'Ask to be friends', 'plus']]},
    blocked: {text: name => `You blocked ${name}.`, steps: [['unblock', 'Unblock', 'refresh']]},
};

/// Without words for a row of a list.
export function Steps({person, withWords}: {person: Person; withWords?: boolean}) {
    const {handle, name, relation} = person;
    return (
        <span class="buttons">
            {relations[relation]?.steps.map(([action, word, icon]) => (
                <Button key={action} icon={withWords ? undefined : icon} kind={withWords ? 'plain' : 'quiet'}
                    aria-label={`${word}: ${name}`} title={withWords ? undefined : word}
                    act={() => change(action, handle)}>
                    {withWords && word}
                </Button>
            ))}
        </span>
    );
}

export const Standing = ({person}: {person: Person}) => relations[person.relation] && (
    <div class="standing">
        <small>{relations[person.relation]!.text(person.name)}</small>
        <Steps person={person} withWords />
    </div>
);
