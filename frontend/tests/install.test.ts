import './page';
import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import type {Job, Release} from '../src/core/records';
import {releases} from '../src/core/state';
import {install, installInstead, tryAgain} from '../src/library/play';

const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;

/// An emulator that is built anew day by day, always under the same tag.
const build = (id: number, checkedAt: number) => ({
    gameId: 'duckstation', releaseId: 1, tag: 'latest', checkedAt,
    assets: [{id, sha256: `of build ${id}`, managed: true}],
}) as Release;

/// A host that has the second build, cannot be reached, or says nothing; and what the core is asked. A new download
/// takes the place of the one that failed, and its id for the same file; but not of one that the website asked for.
function core(host: 'answers' | 'is away' | 'is silent', failed?: Job) {
    const asked: string[] = [], isKept = failed?.id.startsWith('download-remote-');
    let jobs = [failed?.id];
    const fetch = async (address: string, {body}: {body: string}) => {
        const command = address.replace('/ipc/', ''), {assetId, action, id} = JSON.parse(body);
        asked.push([command, assetId ?? action].filter(Boolean).join(' '));
        if (command === 'queue_install') {
            const next = !isKept && failed?.asset.id === assetId ? failed!.id : 'download-new';
            jobs = isKept ? [failed!.id, next] : [next];
            return new Response(JSON.stringify(next));
        }
        if (command === 'control_download') {
            return jobs.includes(id) ? new Response('null')
                : new Response('"Download not found."', {status: 400, headers: {'x-tolvu-code': 'no_download'}});
        }
        if (host === 'is silent') await new Promise(() => {});
        return host === 'answers' ? new Response(JSON.stringify(build(2, Date.now())))
            : new Response('"Could not reach GitHub."', {status: 400});
    };
    Object.assign(globalThis, {window: {}, fetch});
    return asked;
}

test('what was known for long is looked up again before it is installed', async () => {
    const {setTimeout} = globalThis;
    const cases = [
        [4, 'answers', ['queue_install 1']],
        [6, 'answers', ['check_release', 'queue_install 2']],
        [6, 'is away', ['check_release', 'queue_install 1']],
        [6, 'is silent', ['check_release', 'queue_install 1']],
    ] as const;
    for (const [age, host, expected] of cases) {
        const asked = core(host);
        releases.value = {duckstation: build(1, minutesAgo(age))};
        const atOnce = (act: (value: unknown) => void, _: number, value: unknown) => act(value);
        if (host === 'is silent') Object.assign(globalThis, {setTimeout: atOnce});
        await install('duckstation');
        Object.assign(globalThis, {setTimeout});
        deepEqual(asked, expected, `${age} minutes, ${host}`);
    }
});

test('a new download takes the place of one that failed, also where the core has let go of that', async () => {
    for (const id of ['download-1', 'download-remote-1']) {
        const failed = (file: number) => {
            const release = build(file, minutesAgo(1));
            return {id, gameId: 'duckstation', release, asset: release.assets[0]} as Job;
        };
        const asked = core('answers', failed(1));
        await tryAgain(failed(2));                            // the host has its file still
        deepEqual(asked.splice(0), ['check_release', 'control_download resume']);
        await tryAgain(failed(1));
        deepEqual(asked, ['check_release', 'queue_install 2', 'control_download cancel']);
    }
    const goesOn = {id: 'download-1', gameId: 'duckstation', asset: {id: 2}} as Job, asked = core('answers', goesOn);
    await installInstead(goesOn);
    deepEqual(asked, ['queue_install 2']);
});
