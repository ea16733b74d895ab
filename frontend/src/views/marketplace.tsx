import {Sheets, type Sheet} from '../parts/sheets';
import {YourMedia} from './your-media';

const sheets: Sheet[] = [{name: 'media', text: 'Your media', View: YourMedia}];

export function Marketplace() {
    return (
        <div class="page">
            <header class="page-head"><h1>Marketplace</h1></header>
            <Sheets under="/marketplace" label="Marketplace" sheets={sheets} props={{}} />
        </div>
    );
}
