import {render} from 'preact';
import {TitleBar} from '../frame/title-bar';

render(<TitleBar />, document.body);
