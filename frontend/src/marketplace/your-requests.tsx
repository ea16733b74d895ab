import type {useAnswer} from '../core/answer';
import type {MarketplaceRequest} from '../core/records';
import {ago, joined} from '../core/words';
import {Button} from '../parts/button';
import {Empty} from '../parts/controls';
import {confirm} from '../parts/dialog';
import {Unshown, Waiting} from '../parts/unshown';
import {checkAgain, isLost, remove, requests, sendNow, subjectOf, wordsFor} from './requests';

interface Decided {
    request: MarketplaceRequest;
    /// Called when it was sent or removed.
    then?: () => unknown;
}

/// What the player can do about a change that never arrived. Until then the same one is not made anew.
export function RequestButtons({request, then}: Decided) {
    const act = (how: typeof sendNow) => async () => {
        await how(request);
        await then?.();
    };
    const askAndRemove = async () => confirm('Remove this save?',
        'The text that you wanted to save goes with it. The listing stays as the service has it.', 'Remove',
        act(remove));
    return (
        <span class="buttons">
            <Button kind="primary" icon="send" act={act(sendNow)}>Send now</Button>
            <Button act={request.action === 'listing-save' ? askAndRemove : act(remove)}>Remove</Button>
        </span>
    );
}

function RequestRow({request}: {request: MarketplaceRequest}) {
    const {createdAt, receipt} = request, title = subjectOf(request)?.title, words = wordsFor(request);
    return (
        <li>
            <div>
                {title || words}
                <small>{joined(' · ', title && words, ago(createdAt))}</small>
            </div>
            {receipt ? <small class="good">Done</small>
                : isLost(request) ? (
                    <>
                        <small class="reason">It never arrived.</small>
                        <RequestButtons request={request} />
                    </>
                ) : (
                    <>
                        <small class="news">Not confirmed yet</small>
                        <Button act={() => checkAgain(request)}>Check again</Button>
                    </>
                )}
        </li>
    );
}

/// How it went to ask the service about the changes in doubt.
export interface Settled {
    settled: ReturnType<typeof useAnswer<void>>;
}

export function Requests({settled: {refusal, look}}: Settled) {
    const all = requests.value;
    const refused = refusal.value && (
        <Unshown title={all ? undefined : 'Your requests cannot be shown'} refusal={refusal} look={look} />
    );
    if (!all) return refused || <Waiting />;
    if (!all.length)
        return refused || (
            <Empty title="No requests yet">
                <p>What you save, send and publish in the marketplace will stand here.</p>
            </Empty>
        );
    return (
        <section>
            <header class="sheet-head">
                <p>What you have changed in the marketplace from this PC, and whether it has arrived.</p>
            </header>
            {refused}
            <ul class="market-rows">{all.map(one => <RequestRow key={one.requestKey} request={one} />)}</ul>
        </section>
    );
}
