import {showAbsent} from '../parts/absent';

showAbsent('Friends & Chat');
