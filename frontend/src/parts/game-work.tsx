import type {GameWork} from '../core/records';
import {nameOf, shareDone, standing, stop} from '../library/game-work';
import {Button} from './button';
import {Progress} from './controls';
import './game-work.css';

interface Props {
    label: string;
    share?: number;
    standing: string;
    /// Nothing once it cannot be stopped.
    cancel?: () => Promise<unknown>;
}

/// How far something long is, and the way to end it.
export const Ongoing = ({label, share, standing, cancel}: Props) => (
    <div class="work">
        <div class="job-progress">
            <Progress label={label} share={share} />
            <small>{standing}</small>
        </div>
        {cancel && <Button act={cancel}>Cancel</Button>}
    </div>
);

export const WorkProgress = ({work}: {work: GameWork}) => (
    <Ongoing label={nameOf(work)} share={shareDone([work])} standing={`${nameOf(work)}: ${standing(work)}`}
        cancel={work.canCancel ? () => stop(work) : undefined} />
);

export const WorkList = ({works}: {works: GameWork[]}) =>
    <>{works.map(work => <WorkProgress key={work.kind + work.gameId} work={work} />)}</>;
