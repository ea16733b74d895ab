import {Sheets, type Sheet} from '../parts/sheets';
import {curators, help, sheetsOfCommunity, type Area} from './areas';
import {List} from './list';
import {unreadIn} from './unread';

const sheetOf = (area: Area): Sheet => ({
    name: area.list.split('/')[2], text: area.words.title, View: () => <List area={area} />,
    news: () => unreadIn(area),
});

const sheets = sheetsOfCommunity.map(sheetOf);
export const curatorsSheet = sheetOf(curators);

export function Community() {
    return (
        <div class="page">
            <header class="page-head"><h1>Community</h1></header>
            <Sheets under="/community" label="Community" sheets={sheets} props={{}} />
        </div>
    );
}

export function Help() {
    return (
        <div class="page">
            <header class="page-head"><h1>Help</h1></header>
            <List area={help} />
        </div>
    );
}
