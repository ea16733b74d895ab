import {useAnswer} from '../core/answer';
import {joined} from '../core/words';
import {Sheets, type Sheet} from '../parts/sheets';
import {settleRequests, undecided} from './requests';
import {Previews} from './your-previews';
import {Requests, type Settled} from './your-requests';
import {YourListings} from './your-listings';
import {YourMedia} from './your-media';
import './marketplace.css';

export function Marketplace() {
    const settled = useAnswer(settleRequests, []), waiting = undecided.value.length;
    const sheets: Sheet<Settled>[] = [
        {name: '', text: 'Previews', View: Previews},
        {name: 'listings', text: 'Your listings', View: YourListings},
        {name: 'media', text: 'Your media', View: YourMedia},
        {name: 'requests', text: joined(' · ', 'Requests', waiting > 0 && `${waiting}`), View: Requests},
    ];
    return (
        <div class="page">
            <header class="page-head"><h1>Marketplace</h1></header>
            <Sheets under="/marketplace" label="Marketplace" sheets={sheets} props={{settled}} />
        </div>
    );
}
