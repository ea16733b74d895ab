import {shareDone} from '../core/long-work';
import type {GameWork} from '../core/records';
import {nameOf, standing, stop} from '../library/game-work';
import {Button} from '../parts/button';
import {Progress} from '../parts/controls';
import './game-work.css';

/// How far something long is, and the way to end it.
export const WorkProgress = ({work}: {work: GameWork}) => (
    <div class="work">
        <div class="job-progress">
            <Progress label={nameOf(work)} share={shareDone([work])} />
            <small>{nameOf(work)}: {standing(work)}</small>
        </div>
        {work.canCancel && <Button act={() => stop(work)}>Cancel</Button>}
    </div>
);

export const WorkList = ({works}: {works: GameWork[]}) =>
    <>{works.map(work => <WorkProgress key={work.kind + work.gameId} work={work} />)}</>;
