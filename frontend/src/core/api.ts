// How pages talk to the core: they ask by a command's name and hear of changes by events.
import type {Commands, Events} from './commands';
import {naming} from './words';

interface Bridge {
    key: string;
    window: string;
    /// Where the web view's player finds the files of the media schemes.
    media: string;
    event(name: string, payload: unknown): void;
    /// In windows of the program's own, which ends a page that hangs while it shows a film. Others may be slow.
    showsFilms?(count: number): void;
}

declare global {
    interface Window {
        /// Set by the program before a page's scripts run.
        readonly __tolvu?: Bridge;
    }
}

/// What a page offers beside a refusal.
export interface Remedy {
    label: string;
    act: () => Promise<unknown>;
    /// It leads to another page.
    isElsewhere?: true;
}

/// What the core answers when it does not do what was asked: one sentence for the player. By its code pages know what
/// they can do about it. The community's refusals come as the text of an object.
export class Refusal extends Error {
    remedy?: Remedy;
    /// The game that was to be changed or played.
    gameId?: string;
    /// What else the object tells.
    details: Record<string, unknown> = {};

    /// `about` names the file, mod or library that is meant.
    constructor(text: string, readonly code = '', readonly about = '') {
        super(text);
        if (!text.startsWith('{')) return;
        try {
            const {message, code, ...details} = JSON.parse(text);
            if (typeof message !== 'string') return;
            this.message = message;
            this.code = String(code ?? '');
            this.details = details;
        } catch {
            // A sentence that only looks like an object is shown as it is.
        }
    }
}

/// The service has not done what was asked. What fails otherwise may have arrived.
export const isRefused = (why: Error) => why instanceof Refusal
    && (['refused', 'session_expired', 'not_found'].includes(why.code)
        || why.code !== 'account_changed' && Number(why.details.status) >= 400 && Number(why.details.status) < 500);

async function call(command: string, args: unknown): Promise<Response> {
    let answer: Response;
    try {
        answer = await fetch('/ipc/' + encodeURIComponent(command), {
            method: 'POST',
            headers: {'x-tolvu-key': window.__tolvu?.key ?? ''},
            body: JSON.stringify(args ?? {}),
        });
    } catch {
        throw new Refusal('The launcher does not answer.');
    }
    if (answer.ok) return answer;
    const text = answer.status === 400 ? await answer.json() : await answer.text();
    const {gameId} = (args ?? {}) as {gameId?: string};
    const told = (what: string) => decodeURIComponent(answer.headers.get(`x-tolvu-${what}`) ?? '');
    const refusal = new Refusal(text, told('code'), told('about'));
    throw Object.assign(refusal, {message: naming(refusal.message, refusal.code === 'file' && refusal.about), gameId});
}

export async function invoke<Name extends keyof Commands>(
    command: Name, ...args: Parameters<Commands[Name]>
): Promise<ReturnType<Commands[Name]>> {
    const answer = await call(command, args[0]);
    const isText = answer.headers.get('content-type') !== 'application/octet-stream';
    return (isText ? answer.json() : answer.arrayBuffer()) as Promise<ReturnType<Commands[Name]>>;
}

/// What an element loads for an address of the program's media schemes: "raradu-media://localhost/…". Players read no
/// schemes and ask the media port. An ordinary browser reads none at all and has the development server in its place.
export function mediaSource(address: string, forPlayer = false): string {
    const port = window.__tolvu?.media ?? '';
    return forPlayer || port.startsWith('/') ? port + address.replace('://localhost', '') : address;
}

type Listen<Names extends keyof Events> =
    <Name extends Names>(event: Name, hear: (payload: Events[Name]) => void) => () => void;

const hearOf: Listen<keyof Events> = (event, hear) => {
    const heard = (event: Event) => hear((event as CustomEvent).detail);
    window.addEventListener('tolvu:' + event, heard);
    return () => window.removeEventListener('tolvu:' + event, heard);
};

type Progress = Extract<keyof Events, `${string}-progress`>;

/// Calls `hear` for each such event until the returned function is called.
export const listen: Listen<Exclude<keyof Events, Progress>> = hearOf;
/// The same for `core/long-work.ts`, which gives it to whoever tells there what goes on.
export const listenToProgress: Listen<Progress> = hearOf;
