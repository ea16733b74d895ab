import {deepEqual, equal, rejects} from 'node:assert/strict';
import {test} from 'node:test';
import './page';
import {areaNamed, discussions, type Area} from '../src/community/areas';
import {itemOf, lookAtItem} from '../src/community/known';
import {recognisePost, send, takeUp} from '../src/community/posts';
import {
    beginAnother, changeBeside, idOf, isOutdated, keepMine, placeOfText, publish, recognise, saveDraft, throwAway,
} from '../src/community/texts';
import {placeOf, write, writtenAt} from '../src/community/written';
import {account} from '../src/core/state';

interface Told {
    id: string;
    title: string;
    text: string;
    revision: number;
    draft?: boolean;
    posts: {id: string; text: string; mine?: boolean}[];
    items?: {id: string; title: string; text: string}[];
}
type Data = Record<'id' | 'handle' | 'requestKey' | 'title' | 'text', string> & {revision?: number};

class Refused extends Error {}

/// As the service does it: nothing twice that has the same key, and no change on top of an older revision.
const service = {
    all: [] as Told[], done: new Map<string, string>(), made: 0,
    /// What becomes of the next requests. Lost ones have been done, deaf ones not.
    fate: (): 'answers' | 'loses' | 'deaf' | 'refuses' => 'answers',
    meanwhile: async () => {},
    /// Nobody can look at anything.
    isAway: false,
    /// Before a text is replaced, or removed.
    replaces(_before: Told, _now?: Pick<Told, 'text' | 'draft'>) {},
    write(data: Data, draft: boolean): Told {
        const {id, title, text, revision} = data, known = this.all.find(one => one.id === id);
        if (id && !known) throw new Refused('gone');
        if (known && known.revision !== revision) throw new Refused('This was changed elsewhere.');
        if (known) this.replaces(known, {text, draft});
        const item = known ?? {id: `made-${++this.made}`, posts: [], revision: 0} as unknown as Told;
        if (!known) this.all.push(item);
        const now = {title: title.trim() || 'Untitled', text: text.trim(), draft, revision: item.revision + 1};
        return Object.assign(item, now);
    },
    act(action: string, data: Data): Told | null {
        const known = this.all.find(({id}) => id === (data.id ?? data.handle));
        if (data.requestKey && this.done.has(data.requestKey))
            return this.all.find(({id}) => id === this.done.get(data.requestKey)) ?? null;
        if (['create', 'edit-thread', 'save', 'publish'].includes(action)) return this.write(data, action === 'save');
        if (!known) throw new Refused('gone');
        if (action === 'showcase') {
            if (known.revision !== data.revision) throw new Refused('This was changed elsewhere.');
            ++known.revision;
        }
        if (action === 'reply') known.posts.push({id: `post-${++this.made}`, text: data.text, mine: true});
        const {title, text} = data;
        if (action === 'update-publish') known.items!.push({id: `part-${++this.made}`, title, text});
        if (action !== 'unpublish') return known;
        if (known.revision !== data.revision) throw new Refused('This was changed elsewhere.');
        this.replaces(known);
        this.all.splice(this.all.indexOf(known), 1);
        return null;
    },
};

const refuse = (text: string, code = '') =>
    Response.json(code ? JSON.stringify({message: text, code, status: 409}) : text, {status: 400});

async function fetch(_: string, {body}: {body: string}): Promise<Response> {
    const {action, data} = JSON.parse(body), fate = service.fate();
    await service.meanwhile();
    if (fate === 'deaf' || service.isAway && !data.requestKey) return refuse('The service does not answer.');
    if (fate === 'refuses') return refuse('Not now.', 'busy');
    try {
        const item = structuredClone(service.act(action, data));
        if (item && data.requestKey) service.done.set(data.requestKey, item.id);
        await service.meanwhile();
        return fate === 'loses' ? refuse('The service does not answer.') : Response.json({item});
    } catch (refused) {
        const {message} = refused as Error;
        return refuse(message, message === 'gone' ? 'not_found' : 'revision_conflict');
    }
}

Object.assign(globalThis, {fetch});

const guides = areaNamed('guides')!;

const signIn = (accountKey: string) => (account.value = {phase: 'signed-in', accountKey} as typeof account.value);
/// As a window does that opens anew.
function restart() {
    signIn('mira');
    signIn('robin');
}

function begin(...all: Partial<Told>[]) {
    Object.assign(service, {
        all: all.map(one => ({title: 'Roads', text: 'One', revision: 1, posts: [], ...one})), done: new Map(), made: 0,
        fate: () => 'answers', meanwhile: async () => {}, isAway: false, replaces() {},
    });
    for (const name of Object.keys(localStorage)) localStorage.removeItem(name);
    restart();
}

const textIn = (area: Area, id: string) => writtenAt(placeOfText(area, idOf(area, id)));
/// What the form does with each letter.
const type = (area: Area, from: string, text: string, title = 'Roads') => {
    const id = idOf(area, from);
    write(placeOfText(area, id), {title, text}, id === 'new' ? undefined : itemOf(area, id)!.revision);
};
const texts = () => service.all.map(({text, draft}) => (draft ? `draft ${text}` : text));
const losing = async (act: () => Promise<unknown>, fate: 'loses' | 'deaf' = 'loses') => {
    service.fate = () => fate;
    await rejects(act, /does not answer/);
    service.fate = () => 'answers';
};
const losesOne = () => (service.fate = () => {
    service.fate = () => 'answers';
    return 'loses';
});
/// Once, while the next request is on its way.
const meanwhile = (act: () => unknown) => (service.meanwhile = async () => {
    service.meanwhile = async () => {};
    await act();
});

test('a new text is there once, as it was written last, whatever got lost on the way', async () => {
    for (const area of [discussions, guides])
        for (const fate of ['loses', 'deaf'] as const) {
            begin();
            type(area, 'new', 'Which?');
            await losing(() => publish(area, 'new'), fate);
            type(area, 'new', 'Which ones?');
            await losing(() => publish(area, 'new'), fate);
            signIn('mira');
            equal(textIn(area, 'new'), undefined);
            signIn('robin');
            await publish(area, 'new');
            deepEqual([texts(), textIn(area, 'new')], [['Which ones?'], undefined], `${area.name} ${fate}`);
        }
});

test('a guide is one draft, however often it is saved, until it is published or thrown away', async () => {
    begin();
    type(guides, 'new', 'One', '');
    await losing(() => saveDraft(guides, 'new'));
    type(guides, 'new', 'One, two', '');
    for (let i = 0; i < 3; ++i) await saveDraft(guides, 'new');
    deepEqual([texts(), textIn(guides, 'new')!.isSaved], [['draft One, two'], true]);
    await throwAway(guides, 'made-1');                        // opened from the list
    deepEqual([texts(), textIn(guides, 'new')], [[], undefined]);
    type(guides, 'new', 'Another');
    await publish(guides, 'new');
    deepEqual(texts(), ['Another']);
    await throwAway(guides, service.all[0].id);
    deepEqual(texts(), ['Another']);
});

test('a draft that was published without an answer stays when the player throws the text away', async () => {
    begin({id: 'draft', draft: true});
    await lookAtItem(guides, 'draft');
    type(guides, 'draft', 'One, two');
    await saveDraft(guides, 'draft');
    await losing(() => publish(guides, 'draft'));
    equal(await throwAway(guides, 'draft'), false);
    deepEqual([texts(), textIn(guides, 'draft')], [['One, two'], undefined]);
});

test('what is written while a new text is on its way becomes a change of it, and the next one is new', async () => {
    for (const area of [discussions, guides]) {
        begin();
        type(area, 'new', 'Wich?');
        meanwhile(() => type(area, 'new', 'Which?'));
        const {id, isUnsent} = await publish(area, 'new');
        deepEqual([texts(), isUnsent], [['Wich?'], true]);
        await publish(area, 'new');
        beginAnother(area);
        equal(textIn(area, 'new'), undefined);
        type(area, 'new', 'Another');
        await publish(area, 'new');
        deepEqual([texts(), service.all[0].id], [['Which?', 'Another'], id]);
    }
});

test('what waits for its turn is about the text that was meant, also when the player has begun another', async () => {
    begin();
    type(guides, 'new', 'One');
    const first = publish(guides, 'new'), again = publish(guides, 'new');
    meanwhile(() => meanwhile(() => meanwhile(() => {          // it is a draft by then
        beginAnother(guides);
        type(guides, 'new', 'Another');
    })));
    await Promise.all([first, again]);
    deepEqual([texts(), textIn(guides, 'new')!.fields.text], [['One'], 'Another']);
});

test('nobody is told that a text is gone which is published at that moment', async () => {
    for (const area of [discussions, guides]) {
        begin();
        type(area, 'new', 'One');
        const published = publish(area, 'new');
        equal(await throwAway(area, 'new'), false);
        await published;
        deepEqual(texts(), ['One']);
    }
});

test('whoever thinks better of it while the service is slow keeps all that they wrote, then and since', async () => {
    for (const area of [discussions, guides]) {
        begin();
        let isWanted = true;
        const writeOn = () => {
            isWanted = false;
            type(area, 'new', 'One, two');
        };
        type(area, 'new', 'One');
        const first = area.verbs.save ? saveDraft(area, 'new') : publish(area, 'new');
        meanwhile(writeOn);
        await Promise.all([first, throwAway(area, 'new', () => isWanted)]);
        equal(textIn(area, 'new')!.fields.text, 'One, two');
        if (!area.verbs.save) continue;

        isWanted = true;
        meanwhile(writeOn);                                   // while it is looked at
        await throwAway(area, 'new', () => isWanted);
        deepEqual([service.all.length, textIn(area, 'new')!.fields.text], [1, 'One, two']);
    }
});

test('what was in a draft is gone only once that is, and goes on as a new text for whoever wants it back', async () => {
    const draft = {id: 'draft', title: 'Roads', text: 'One', draft: true};
    for (const at of ['new', 'draft']) {                      // also when it was opened from the list
        for (const fate of ['answers', 'loses'] as const) {
            begin(...at === 'new' ? [] : [draft]);
            if (at === 'new') type(guides, 'new', 'One');
            await (at === 'new' ? saveDraft(guides, 'new') : lookAtItem(guides, 'draft'));
            let isWanted = true, published: Promise<unknown> | undefined;
            service.replaces = () => {                        // the removal is on its way
                isWanted = false;
                service.replaces = () => {};
                service.fate = () => 'answers';
                published = publish(guides, at);
            };
            service.fate = () => (isWanted ? 'answers' : fate);
            await throwAway(guides, at, () => isWanted);
            equal(textIn(guides, 'new')?.fields.text, 'One', `${at} ${fate}`);
            await published;
            deepEqual([texts(), textIn(guides, 'new')], [['One'], undefined], `${at} ${fate}`);
        }

        begin(...at === 'new' ? [] : [draft]);
        if (at === 'new') type(guides, 'new', 'One');
        await (at === 'new' ? saveDraft(guides, 'new') : lookAtItem(guides, 'draft'));
        type(guides, at, 'One, two');
        const fates = ['answers', 'refuses', 'answers'] as const;
        let requests = 0;
        service.fate = () => fates[Math.min(requests++, 2)];
        await rejects(() => throwAway(guides, at), /Not now/);
        deepEqual([texts(), textIn(guides, at)!.fields.text], [['draft One'], 'One, two']);
        await throwAway(guides, at);
        deepEqual([texts(), textIn(guides, at)], [[], undefined]);
    }
});

test('a new text that was saved goes on where it was when the page comes back, until another is begun', async () => {
    begin();
    type(guides, 'new', 'One');
    await saveDraft(guides, 'new');
    restart();
    equal(textIn(guides, 'new')?.fields.text, 'One');
    beginAnother(guides);
    restart();
    equal(textIn(guides, 'new'), undefined);
});

test('a text that waits goes on from what the player changed beside it, but not from what others did', async () => {
    begin({id: 'robin'});
    const [page] = service.all, people = areaNamed('hub')!;
    const choose = (game: string) => changeBeside(people, 'choose', 'robin', () => ({games: [game]}));
    await lookAtItem(people, 'robin');
    type(people, 'robin', 'Mine');
    await choose('unciv');
    deepEqual([page.revision, isOutdated(people, 'robin')], [2, false]);
    losesOne();
    await rejects(() => choose('angband'), /does not answer/);
    deepEqual([page.revision, isOutdated(people, 'robin')], [3, false]);
    const before = itemOf(people, 'robin');
    await losing(() => choose('openttd'));                    // it shows only when the connection is back
    await lookAtItem(people, 'robin');
    recognise(people, 'robin', before);
    deepEqual([page.revision, isOutdated(people, 'robin')], [4, false]);
    Object.assign(page, {about: 'Theirs', revision: 5});
    await rejects(() => choose('angband'), /changed elsewhere/);
    await choose('angband');
    deepEqual([page.revision, isOutdated(people, 'robin')], [6, true]);
});

test('a change has arrived when it can be seen, whatever became of the answer', async () => {
    for (const draft of [true, false]) {
        begin({id: 'one', draft});
        await lookAtItem(guides, 'one');
        type(guides, 'one', 'Mine');
        losesOne();
        await publish(guides, 'one');
        deepEqual([texts(), textIn(guides, 'one')], [['Mine'], undefined]);

        type(guides, 'one', 'Newer');
        await losing(() => publish(guides, 'one'));
        restart();
        recognise(guides, 'one');
        equal(textIn(guides, 'one')?.fields.text, 'Newer');
        await lookAtItem(guides, 'one');
        recognise(guides, 'one');
        deepEqual([texts(), textIn(guides, 'one')], [['Newer'], undefined]);
    }
});

test('what was changed elsewhere is replaced only when the player has seen that', async () => {
    for (const [area, draft] of [[discussions, false], [guides, true], [guides, false]] as const) {
        begin({id: 'one', draft});
        const [one] = service.all;
        await lookAtItem(area, 'one');
        type(area, 'one', 'Mine');
        Object.assign(one, {text: 'Theirs', revision: 2});
        await lookAtItem(area, 'one');
        for (let i = 0; i < 2; ++i) await rejects(() => publish(area, 'one'), /changed elsewhere/);
        await saveDraft(area, 'one');
        deepEqual([one.text, isOutdated(area, 'one')], ['Theirs', true]);
        keepMine(area, 'one');
        await publish(area, 'one');
        deepEqual([one.text, textIn(area, 'one')], ['Mine', undefined]);
    }
});

test('what was removed after a lost answer can be published again', async () => {
    begin();
    type(discussions, 'new', 'Which?');
    await losing(() => publish(discussions, 'new'));
    service.all = [];
    await publish(discussions, 'new');
    deepEqual(texts(), ['Which?']);
});

test('an answer leaves its field at once, comes back when refused, and is there once when nobody knows', async () => {
    begin({id: 'one'});
    const place = placeOf(discussions, 'one', 'say'), say = () => send(discussions, 'say', place, {id: 'one'});
    const field = () => writtenAt(place)?.fields.text, posts = () => service.all[0].posts.map(({text}) => text);
    write(place, {text: 'First.'});
    meanwhile(() => write(place, {text: `${field() ?? ''}Second.`}));
    await say();
    deepEqual([posts(), field()], [['First.'], 'Second.']);

    service.fate = () => 'refuses';
    await rejects(say, /Not now/);
    equal(field(), 'Second.');
    await losing(say);
    write(place, {text: 'Third.'});
    restart();
    await say();
    deepEqual([posts(), writtenAt(place)], [['First.', 'Second.', 'Third.'], undefined]);

    write(place, {text: 'Fourth.'});
    await losing(say, 'deaf');
    await takeUp(discussions, 'one', place);
    equal(field(), 'Fourth.');
    await say();
    deepEqual(posts().slice(3), ['Fourth.']);

    write(place, {text: 'Fourth.'});
    losesOne();
    await say();
    deepEqual([posts().slice(3), writtenAt(place)], [['Fourth.', 'Fourth.'], undefined]);
});

test('what arrived unheard is let go of as soon as it can be seen, and not before', async () => {
    const news = {title: 'Version 2', text: 'More boats.'}, answer = {text: 'Thank you.'};
    for (const [area, verb, fields] of [[discussions, 'say', answer], [areaNamed('creators')!, 'add', news]] as const)
        for (const fate of ['deaf', 'loses'] as const) {
            begin({
                id: 'one', posts: [{id: 'before', ...answer, mine: true}],
                items: [{id: 'before', ...news}, {id: 'other', ...news, title: 'Version 1'}],
            });
            const place = placeOf(area, 'one', verb), data = {id: 'one'};
            await lookAtItem(area, 'one');
            service.isAway = true;                            // so that nobody can look at once
            write(place, fields);
            await losing(() => send(area, verb, place, data), fate);
            recognisePost(area, 'one', place);
            equal(writtenAt(place)!.tried!.fields.text, fields.text);
            restart();
            service.isAway = false;
            equal(await takeUp(area, 'one', place), fate === 'deaf', `${verb} ${fate}`);
            equal(writtenAt(place)?.fields.text, fate === 'deaf' ? fields.text : undefined);

            write(place, fields);
            await losing(() => send(area, verb, place, data), fate);
            write(place, {text: 'And more.'});
            await lookAtItem(area, 'one');
            recognisePost(area, 'one', place);
            const {fields: {text}, tried} = writtenAt(place)!;
            deepEqual([text, !tried], ['And more.', fate === 'loses']);
        }
});

test('what waits for its turn when somebody signs out sends nothing of whoever signs in next', async () => {
    begin({id: 'one'});
    const place = placeOf(discussions, 'one', 'say'), say = () => send(discussions, 'say', place, {id: 'one'});
    signIn('mira');
    write(place, {text: 'Not yet.'});
    signIn('robin');
    write(place, {text: 'First.'});
    meanwhile(() => signIn('mira'));
    await Promise.all([say(), rejects(say, /signed out/)]);
    deepEqual([service.all[0].posts.map(({text}) => text), writtenAt(place)?.fields.text], [['First.'], 'Not yet.']);
});

test('texts that an earlier version of the launcher kept are there, whatever became of its drafts', async () => {
    begin({id: 'published'}, {id: 'draft', draft: true});
    const kept = {
        'forums new write ': {fields: {title: 'Trains', text: 'Lost'}, requestKey: 'b', saveKey: 'a', isSaved: false},
        'guides new write ': {fields: {title: '', text: 'Next'}, requestKey: 'c', saveKey: 'd', id: 'gone', savedAs: 3},
        'guides draft change ': {fields: {title: 'Roads', text: 'Mine'}, requestKey: 'e', saveKey: 'f', savedAs: 1},
        'support new write ': {fields: {title: 'No sound', text: 'Since today'}, requestKey: 'g', saveKey: 'h'},
        'forums published say': {fields: {text: 'Thank you'}, requestKey: 'i'},
    };
    for (const [place, text] of Object.entries(kept))
        localStorage.setItem(`community robin ${place}`, JSON.stringify(text));
    service.done.set('a', 'published');
    restart();
    await publish(discussions, 'new');
    await publish(guides, 'draft');
    await saveDraft(guides, 'new');
    deepEqual(texts(), ['Lost', 'Mine', 'draft Next']);
    for (const place of ['support new write ', 'forums published say'] as const)
        equal(writtenAt(place)?.fields.text, kept[place].fields.text);
});

/// A generator of whole numbers below a limit, the same for each seed.
const random = (seed: number) => (below: number) => {
    seed = (Math.imul(seed, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor(seed / 2 ** 32 * below);
};

const pause = () => new Promise<void>(done => setImmediate(done));

/// Writes, publishes and throws away at random, on a bad connection and with another computer that does the same. Each
/// word names the text that it belongs to: "text3.7".
async function playHistory(seed: number) {
    begin();
    const draw = random(seed), pick = <One>(all: One[]) => all[draw(all.length)], area = pick([guides, discussions]);
    const story: string[] = [], typed: string[] = [], settled = new Set<string>();
    const seen = new Set<string | undefined>(), asked = new Set<string>();
    /// What goes wrong within a request does not come out of it.
    const wrong: string[] = [], check = (holds: unknown, complaint: string) => void (holds || wrong.push(complaint));
    const all: Promise<unknown>[] = [];
    const guarded = (act: Promise<unknown>) => {
        const done = act.catch(refused => check('code' in refused, `${refused}`));
        all.push(done);
        return done;
    };
    const settle = (text: string) => text.split(/\s/).forEach(word => settled.add(word));
    const subject = (text: string) => text.split('.')[0];
    let words = 0, at = 'new';
    const id = () => idOf(area, at), shown = () => textIn(area, at)?.fields.text ?? itemOf(area, id())?.text ?? '';
    const see = () => void (isOutdated(area, id()) || seen.add(itemOf(area, id())?.text ?? undefined));
    const look = async () => {
        if (id() === 'new') return;
        const before = itemOf(area, id());
        await lookAtItem(area, id());
        recognise(area, id(), before);
        recognisePost(area, id());
    };
    const answer = () => placeOf(area, id(), 'say');

    service.fate = () => pick(['answers', 'answers', 'answers', 'loses', 'deaf', 'refuses']);
    service.meanwhile = async () => {
        for (let turns = draw(4); turns > 0; --turns) await pause();
    };
    service.replaces = ({text, draft}, now) => {
        if (now) settle(text);
        check(!text.includes('theirs') || seen.has(text), 'What was written elsewhere is gone');
        seen.add(now?.text);
        check(!now || subject(now.text) === subject(text), 'One text took the place of another');
        check(draft || now && !now.draft, 'Others see no more what was published');
        check(!now || now.draft || asked.has(now.text), 'Nobody asked to publish that');
    };
    const steps: Record<string, () => unknown> = {
        look,
        type() {
            see();
            typed.push(`${subject(shown()) || `text${++words}`}.${++words}`);
            type(area, at, `${shown()} ${typed.at(-1)}`.trim());
        },
        save: () => area.verbs.save && saveDraft(area, at),
        publish() {
            see();
            asked.add(shown());
            if (shown() && !textIn(area, at)) type(area, at, shown());
            return shown() && publish(area, at);
        },
        async throwAway() {
            see();
            let isOpen = true, last = '';
            const done = guarded(throwAway(area, at, () => {
                if (isOpen) last = shown();
                return isOpen;
            }).then(() => isOpen && settle(last)));
            if (draw(2)) return done;                         // the player waits, or thinks better of it
            for (let turns = draw(4); turns > 0; --turns) await pause();
            isOpen = false;
        },
        keepMine() {
            if (!isOutdated(area, id())) return;
            seen.add(itemOf(area, id())!.text!);
            keepMine(area, id());
        },
        answer() {
            if (id() === 'new' || !area.verbs.say) return;
            typed.push(`answer.${++words}`);
            write(answer(), {text: `${writtenAt(answer())?.fields.text ?? ''} ${typed.at(-1)}`.trim()});
            return send(area, 'say', answer(), {id: id()});
        },
        open() {
            at = pick(['new', ...service.all.map(({id}) => id)]);
            if (at === 'new' && draw(2)) beginAnother(area);
            return look();
        },
        restart() {
            at = 'new';
            restart();
        },
        elsewhere() {
            const one = pick(service.all), change = draw(4);
            if (!one) return;
            for (const {text} of [one, ...one.posts]) settle(text);
            if (!change) return void service.all.splice(service.all.indexOf(one), 1);
            one.text += ` ${subject(one.text)}.theirs${++words}`;
            one.draft &&= change > 1;
            ++one.revision;
        },
        beside() {
            const one = pick(service.all);
            if (one) ++one.revision;
        },
    };
    const names = [...Object.keys(steps), 'type', 'type', 'publish'];
    const anywhere = ['open', 'restart', 'elsewhere', 'beside'];
    const play = async (name: string) => {
        story.push(`${name} ${at}`);
        const isHere = id() === 'new' || itemOf(area, id()) || anywhere.includes(name);
        await (isHere && steps[name]());
    };
    for (let step = 0; step < 40; ++step) {
        const name = pick(names), played = guarded(play(name));
        if (name === 'throwAway') await played;               // its question lies over the page
        for (let turns = draw(6); turns > 0; --turns) await pause();
    }
    await Promise.all(all);
    const posts = service.all.flatMap(({posts}) => posts.flatMap(({text}) => text.split(/\s/)));
    const subjects = service.all.map(({text}) => subject(text));
    for (const once of [posts, subjects]) check(new Set(once).size === once.length, 'Something is there twice');
    service.all.forEach(({text}) => settle(text));
    const there = [...posts, ...settled, ...Object.values(localStorage)].join(' ');
    for (const word of typed) check(there.includes(word), `${word} is lost`);
    deepEqual(wrong, [], `Seed ${seed}: ${story.join(', ')}`);
}

test('in no history is anything lost, there twice, or in the place of something else', async () => {
    for (let seed = 1; seed <= 200; ++seed) await playHistory(Math.imul(seed, 0x9e37_79b1));  // close ones begin alike
});
