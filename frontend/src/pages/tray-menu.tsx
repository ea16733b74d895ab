import {showAbsent} from '../parts/absent';

showAbsent('Tray menu');
