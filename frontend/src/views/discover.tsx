import {curatorsSheet} from '../community/pages';
import {Sheets, type Sheet} from '../parts/sheets';
import {Charts} from './discover-charts';
import {ForYou} from './discover-for-you';

const sheets: Sheet[] = [
    {name: '', text: 'For you', View: ForYou},
    {name: 'charts', text: 'Charts', View: Charts},
    curatorsSheet,
];

export function Discover() {
    return (
        <div class="page discover">
            <header class="page-head"><h1>Discover</h1></header>
            <Sheets under="/discover" label="Discover" sheets={sheets} props={{}} />
        </div>
    );
}
