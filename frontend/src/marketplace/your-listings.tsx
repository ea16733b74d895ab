import {useAnswer} from '../core/answer';
import {Cover} from '../cover/cover';
import {Empty} from '../parts/controls';
import {Unshown, Waiting} from '../parts/unshown';
import {shelves, unsavedIn, type Shelf} from './listings';

const newAt = (spaceId: string) => `#/listing/new/${spaceId}`;

function ListingRow({address, id, title, unsaved}: {address: string; id: string; title: string; unsaved?: boolean}) {
    return (
        <li>
            <a href={address}>
                <Cover id={id} title={title} category="Games" />
                <span>
                    {title}
                    {unsaved && <small class="news">Not saved yet</small>}
                </span>
            </a>
        </li>
    );
}

function Listings({shelf: {id: spaceId, listings}}: {shelf: Shelf}) {
    const {answer: unsaved} = useAnswer(() => unsavedIn(spaceId), [spaceId]);
    if (!listings.length && !unsaved.value) return <p class="soft">Nothing is written here yet.</p>;
    return (
        <ul class="market-rows">
            {unsaved.value && <ListingRow address={newAt(spaceId)} id={spaceId} title={unsaved.value} unsaved />}
            {listings.map(({id, title}) => <ListingRow key={id} address={`#/listing/${id}`} id={id} title={title} />)}
        </ul>
    );
}

export function YourListings() {
    const {answer, refusal, look} = useAnswer(shelves, []), all = answer.value;
    if (refusal.value) return <Unshown title="Your listings cannot be shown" refusal={refusal} look={look} />;
    if (!all) return <Waiting />;
    if (!all.length)
        return (
            <Empty title="You have no workspace yet">
                <p>On the website you open one for what you make. Then its listings stand here.</p>
            </Empty>
        );
    return (
        <section>
            <header class="sheet-head">
                <p>What you make: write what it is, send a ZIP of it, and let others try it before it is out.</p>
                {all.length === 1 && <a class="button primary" href={newAt(all[0].id)}>Write a listing</a>}
            </header>
            {all.map(shelf => (
                <section key={shelf.id}>
                    {all.length > 1 && <h2>{shelf.title}<a class="button" href={newAt(shelf.id)}>Write a listing</a></h2>}
                    <Listings shelf={shelf} />
                </section>
            ))}
        </section>
    );
}
