import {showAbsent} from '../parts/absent';

showAbsent('In-game overlay');
