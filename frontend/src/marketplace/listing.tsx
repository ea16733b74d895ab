import {useAnswer} from '../core/answer';
import {path, place2} from '../core/route';
import {Sheets, type Sheet} from '../parts/sheets';
import {Unshown, Waiting} from '../parts/unshown';
import {ListingBuilds} from './listing-builds';
import {ListingText} from './listing-text';
import {editor, openEditor, openListing} from './listings';
import './marketplace.css';

/// Builds belong to a listing that the service has.
const sheets: Sheet[] = [
    {name: '', text: 'Text', View: ListingText},
    {name: 'builds', text: 'Builds', View: ListingBuilds, shows: () => !!editor.value?.listingId},
];

/// "/listing/ID", or "/listing/new/SPACE" for one that is written first.
export function ListingPage() {
    const id = place2.value, isNew = id === 'new', newAt = isNew ? path.value.split('/')[3] : '';
    const {refusal, look} = useAnswer(() => (isNew ? openEditor(newAt) : openListing(id)), [id, newAt]);
    const open = editor.value, isOpen = isNew ? open?.spaceId === newAt && !open.listingId : open?.listingId === id;
    if (refusal.value && !isOpen)
        return <Unshown title="This listing cannot be shown" refusal={refusal} look={look} />;
    if (!isOpen) return <Waiting />;
    return (
        <div class="page">
            <header class="page-head">
                <h1>{open!.draft.base.form.document.title || 'A new listing'}</h1>
                {!isNew && <small>Your listing</small>}
            </header>
            <Sheets under={`/listing/${id}`} label="Listing" sheets={isNew ? sheets.slice(0, 1) : sheets} props={{}} />
        </div>
    );
}
