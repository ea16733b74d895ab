import {deepEqual, equal} from 'node:assert/strict';
import {test} from 'node:test';
import './page';

test('the page knows whom it connected, and after a reload that there are some, until the player leaves', async () => {
    const kept = new Map<string, string>(), asked: unknown[] = [];
    const answer = (address: string, {body}: {body: string}) => {
        asked.push(JSON.parse(body));
        return Response.json(address.endsWith('_connect') ? {id: `${asked.length}`, port: 5, token: 'secret'} : null);
    };
    Object.assign(globalThis, {
        fetch: async (...call: Parameters<typeof answer>) => answer(...call),
        sessionStorage: {
            getItem: (name: string) => kept.get(name) ?? null, removeItem: (name: string) => kept.delete(name),
            setItem: (name: string, value: string) => kept.set(name, value),
        },
    });
    const {connect, disconnect, tools} = await import('../src/library/tools');
    const {account} = await import('../src/core/state');
    const isMarked = () => kept.size > 0, signedIn = {phase: 'signed-in', accountKey: 'a'} as typeof account.value;
    account.value = signedIn;
    await connect();
    await connect('paper-boats');
    deepEqual(tools.value.map(tool => tool.gameId), [undefined, 'paper-boats']);
    equal(JSON.stringify([...kept, ...tools.value]).includes('secret'), false);

    await disconnect(tools.value[0]!);
    deepEqual([tools.value.length, isMarked()], [1, true]);
    await disconnect(tools.value[0]!);
    deepEqual([tools.value.length, isMarked()], [0, false]);
    deepEqual(asked, [{}, {gameId: 'paper-boats'}, {id: '1'}, {id: '2'}]);

    for (const next of [{phase: 'signed-out', accountKey: null}, {accountKey: 'b'}] as const) {
        account.value = signedIn;
        await connect();
        account.value = {...signedIn!, phase: 'offline'};
        deepEqual([tools.value.length, isMarked()], [1, true]);
        account.value = {...signedIn!, ...next};
        deepEqual([tools.value.length, isMarked()], [0, false]);
    }
});
