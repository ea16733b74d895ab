import {showAbsent} from '../parts/absent';

showAbsent('Pinned panel');
