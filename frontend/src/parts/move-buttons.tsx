import {Button} from './button';

interface Props {
    title: string;
    at: number;
    last: number;
    move: (to: number) => Promise<unknown>;
}

/// Take one of an ordered list a place up or down.
export const MoveButtons = ({title, at, last, move}: Props) => (
    <>
        <Button kind="quiet" icon="up" disabled={at === 0} aria-label={`Move ${title} up`} title="Up"
            act={() => move(at - 1)} />
        <Button kind="quiet" icon="down" disabled={at === last} aria-label={`Move ${title} down`} title="Down"
            act={() => move(at + 1)} />
    </>
);
