import {render} from 'preact';

render(<p class="absent">This part of Tolvu is not available yet.</p>, document.body);
