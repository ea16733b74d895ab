import './page';
import {deepEqual} from 'node:assert/strict';
import {test} from 'node:test';
import type {Job, Release} from '../src/core/records';
import {releases} from '../src/core/state';
import {install, tryAgain} from '../src/library/play';

const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;

/// An emulator that is built anew day by day, always under the same tag.
const build = (id: number, checkedAt: number) => ({
    gameId: 'duckstation', releaseId: 1, tag: 'latest', checkedAt,
    assets: [{id, sha256: `of build ${id}`, managed: true}],
}) as Release;

/// A host that has the second build, cannot be reached, or says nothing; and what the core is asked.
function core(host: 'answers' | 'is away' | 'is silent') {
    const asked: string[] = [];
    const fetch = async (address: string, {body}: {body: string}) => {
        const command = address.replace('/ipc/', ''), {assetId, action} = JSON.parse(body);
        asked.push([command, assetId ?? action].filter(Boolean).join(' '));
        if (command !== 'check_release') return new Response('null');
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

test('a download whose file was replaced is tried again with the new file', async () => {
    const failed = (id: number) => {
        const release = build(id, minutesAgo(1));
        return {id: 'download-1', gameId: 'duckstation', release, asset: release.assets[0]} as Job;
    };
    const asked = core('answers');
    await tryAgain(failed(1));
    deepEqual(asked.splice(0), ['check_release', 'queue_install 2', 'control_download cancel']);
    await tryAgain(failed(2));
    deepEqual(asked, ['check_release', 'control_download resume']);
});
