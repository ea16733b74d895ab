import {atTimeOfDay, minutesInDay, startOfDay, startOfDayIn, weekday} from '../core/words';
import {GameField} from '../game-parts/game-field';
import {Select} from '../parts/controls';
import {Time} from '../parts/typed-fields';
import type {Fields} from './written';

/// One of the next days, at an hour. One that is over has to be chosen anew.
function When({value, change}: {value: number; change: (value: number) => void}) {
    const days = Array.from({length: 60}, (_, at) => startOfDayIn(at)), minutes = minutesInDay(value);
    return (
        <div class="field">
            {labels.when}
            <div class="buttons">
                <Select label="Day" value={`${startOfDay(value)}`}
                    change={chosen => change(atTimeOfDay(Number(chosen), minutes))}
                    options={days.map(one => [`${one}`, weekday(one)] as const)} />
                <Time label="Time" value={minutes} change={async minutes => change(atTimeOfDay(value, minutes))} />
            </div>
        </div>
    );
}

const labels: Record<keyof Fields, string> = {
    title: 'Title', name: 'Name', about: 'In one line', projectId: 'Game', when: 'When', text: 'Text',
    reason: 'What is wrong with it?',
};

interface Props {
    field: keyof Fields;
    value: string;
    change: (value: string) => void;
}

/// Whatever is filled in, kept as a text.
export function Input({field, value, change}: Props) {
    const label = labels[field];
    if (field === 'projectId') return <GameField label={label} gameId={value} choose={change} />;
    if (field === 'when') return <When value={Number(value)} change={when => change(`${when}`)} />;
    const shared = {value, onInput: ({currentTarget}: {currentTarget: {value: string}}) => change(currentTarget.value)};
    const isLong = field === 'text' || field === 'reason';
    return (
        <label class="field">
            {label}
            {isLong ? <textarea rows={field === 'text' ? 10 : 4} {...shared} /> : <input type="text" {...shared} />}
        </label>
    );
}
