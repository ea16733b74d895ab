import type {ComponentChildren} from 'preact';
import {computed, signal} from '@preact/signals';
import {useEffect} from 'preact/hooks';
import {useAnswer, useSettled} from '../core/answer';
import {invoke} from '../core/api';
import {list, number, orNone, received, record, text} from '../core/received';
import {isOffline} from '../core/state';
import {count, joined} from '../core/words';
import {Cover} from '../cover/cover';
import {plain, queries} from '../library/catalogue';
import {gameOf} from '../library/games';
import {loadMods, lookAtMods, modSubscriptions, reviewedMods, type ReviewedMod} from '../library/mods';
import {gameWithPacks, lookAtSubscriptions, packs} from '../library/workshop';
import {Button} from '../parts/button';
import {Progress, Select} from '../parts/controls';
import {Menu} from '../parts/menu';
import {Unshown} from '../parts/unshown';
import './mod-catalogue.css';

/// What the community's catalogue tells of a mod.
interface ListedMod {
    id: string;
    title: string;
    author: string | null;
    summary: string | null;
    game: string | null;
    source: string | null;
}

interface Filter {
    id: string;
    title: string;
}

interface Found {
    items: ListedMod[];
    games: Filter[];
    sources: Filter[];
    total: number;
    pages: number;
}

const game = signal(''), source = signal(''), page = signal(1);

const listedMod = record<ListedMod>({
    id: text, title: text, author: orNone(text), summary: orNone(text), game: orNone(text), source: orNone(text),
});
const filter = list(record<Filter>({id: text, title: text}));

async function browse(q: string): Promise<Found> {
    const query = {q, game: game.value, source: source.value, page: page.value};
    return received<Found>(await invoke('community_mod_catalogue', {query}), {
        items: list(listedMod), games: filter, sources: filter, total: number, pages: number,
    });
}

interface CardProps {
    title: string;
    game: string | null;
    /// The author, or where it stands.
    by: ComponentChildren;
    about?: string | null;
    children: ComponentChildren;
}

function Card({title, game, by, about, children}: CardProps) {
    const known = game ? gameOf(game) : undefined;
    return (
        <li class="mod">
            {known && <Cover id={known.id} title={known.title} category={known.category} />}
            <div>
                <strong>{title}</strong>
                <small>{by}</small>
                {about && <p>{about}</p>}
            </div>
            <div class="buttons" role="group" aria-label={title}>{children}</div>
        </li>
    );
}

const toGame = (id: string) => <a class="button plain" href={`#/game/${id}/mods`}><span>Open in the game</span></a>;

const standing = (isHeld: boolean, version?: string | null) =>
    ({state: version ? `Version ${version}` : isHeld ? 'Needs your attention' : 'On its way'});

/// What the player's words are looked for in.
const toldOf = ({title, author, text, game}: ReviewedMod) => joined(' ', title, author, text, gameOf(game).title);

/// All that the player follows, whichever way it comes into the game.
const own = computed(() => [
    ...packs.value.filter(({mine}) => mine).map(({listingId: id, title, listing, mine}) => ({
        id, title, game: gameWithPacks, told: joined(' ', title, listing?.author, listing?.about),
        ...standing(!!mine!.conflict, mine!.current?.version),
    })),
    ...reviewedMods.value.filter(({id}) => modSubscriptions.value[id]?.subscribed).map(mod => {
        const {id, title, game} = mod, {error, version} = modSubscriptions.value[id];
        return {id, title, game, told: toldOf(mod), ...standing(!!error, version)};
    }),
]);

function OwnMods({words}: {words: string}) {
    useEffect(() => {
        // What is wrong with either is told on the game's page.
        for (const look of [lookAtSubscriptions, lookAtMods]) look().catch(() => {});
    }, []);
    const fits = own.value.filter(({told}) => plain(told).includes(plain(words)));
    return fits.length > 0 && (
        <section>
            <h2>Your mods</h2>
            <ul class="mods">
                {fits.map(({id, title, game, state}) => (
                    <Card key={id} title={title} game={game} by={joined(' · ', gameOf(game).title, state)}>
                        {toGame(game)}
                    </Card>
                ))}
            </ul>
        </section>
    );
}

function Reviewed({mod}: {mod: ReviewedMod}) {
    const {id, title, author, text, game, installs} = mod;
    const open = (evidence: boolean) => () => invoke('open_mod_source', {modId: id, evidence});
    return (
        <Card title={title} game={game} by={joined(' · ', author, gameOf(game).title)} about={text}>
            {toGame(game)}
            <Menu label={`More for ${title}`} icon="more">
                <Button act={open(false)}>Author’s page</Button>
                {!installs && <Button act={open(true)}>Review</Button>}
            </Menu>
        </Card>
    );
}

/// Those that somebody looked at, as far as they fit what the player looks for.
function ReviewedMods({words}: {words: string}) {
    const wanted = plain(words);
    const fits = reviewedMods.value.filter(mod => (!game.value || mod.game === game.value) && !source.value
        && !modSubscriptions.value[mod.id]?.subscribed
        && plain(toldOf(mod)).includes(wanted));
    return page.value === 1 && fits.length > 0 && (
        <section>
            <h2>Reviewed for Tolvu</h2>
            <ul class="mods">{fits.map(mod => <Reviewed key={mod.id} mod={mod} />)}</ul>
        </section>
    );
}

function Listed({mod, sources}: {mod: ListedMod; sources: Filter[]}) {
    const {id, title, author, summary, game} = mod, from = sources.find(one => one.id === mod.source);
    return (
        <Card title={title} game={game} about={summary}
            by={joined(' · ', author ?? undefined, game ? gameOf(game).title : undefined, from?.title)}>
            <Button icon="external" act={() => invoke('open_community_mod', {id})}>Author’s page</Button>
        </Card>
    );
}

function turnTo(next: number) {
    page.value = next;
    document.querySelector('.community-mods')?.scrollIntoView();
}

function choose(choice: typeof game) {
    return (value: string) => {
        choice.value = value;
        page.value = 1;
    };
}

function Filters({games, sources}: {games: Filter[]; sources: Filter[]}) {
    const options = (all: string, values: Filter[]) =>
        [['', all] as const, ...values.map(({id, title}) => [id, title] as const)];
    return (
        <div class="filters">
            <Select label="Game" value={game.value} change={choose(game)} options={options('Any game', games)} />
            <Select label="Site" value={source.value} change={choose(source)} options={options('Any site', sources)} />
            {(game.value || source.value) && (
                <Button kind="quiet" icon="close" onClick={() => [game, source].forEach(one => choose(one)(''))}>
                    Clear
                </Button>
            )}
        </div>
    );
}

export function ModCatalogue() {
    const words = useSettled([...queries.mods.value.trim()].slice(0, 80).join(''), () => (page.value = 1));
    const {answer, refusal, isAsking, look} =
        useAnswer(() => browse(words), [words, game.value, source.value, page.value, isOffline.value]);
    useEffect(() => void loadMods(), []);
    const found = answer.value;
    return (
        <div class={`mod-catalogue ${isAsking.value ? 'waiting' : ''}`}>
            <OwnMods words={words} />
            {(found || isAsking.value) && <Filters games={found?.games ?? []} sources={found?.sources ?? []} />}
            <ReviewedMods words={words} />
            {refusal.value ? (
                <Unshown title="The community’s catalogue cannot be shown" refusal={refusal} look={look} />
            ) : !found ? <Progress label="The catalogue is on its way" /> : (
                <section class="community-mods">
                    <h2>From the community <small>{count(found.total, 'mod')}</small></h2>
                    <ul class="mods">
                        {found.items.map(mod => <Listed key={mod.id} mod={mod} sources={found.sources} />)}
                    </ul>
                    {!found.items.length && (
                        <p class="soft">{words ? `No “${words}” here.` : 'None fits these filters.'}</p>
                    )}
                    {found.pages > 1 && (
                        <nav class="buttons" aria-label="Pages">
                            <Button icon="back" disabled={page.value <= 1} onClick={() => turnTo(page.value - 1)}>
                                Previous
                            </Button>
                            <small>Page {page} of {found.pages}</small>
                            <Button class="go-on" icon="forward" disabled={page.value >= found.pages}
                                onClick={() => turnTo(page.value + 1)}>Next</Button>
                        </nav>
                    )}
                </section>
            )}
        </div>
    );
}
