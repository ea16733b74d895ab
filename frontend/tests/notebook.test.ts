import {equal} from 'node:assert/strict';
import {test} from 'node:test';
import {notes, open, refusal, write} from '../src/library/notebook';

const later = (milliseconds: number) => new Promise(done => setTimeout(done, milliseconds));

test('notes that the service did not take stay here, and are sent when they are opened again', async () => {
    const kept = new Map<string, string>(), service = {text: 'Left at the mill', refuse: ''};
    const fetch = async (_: string, {body}: {body: string}) => {
        const {action, data} = JSON.parse(body);
        if (service.refuse) return new Response(JSON.stringify(service.refuse), {status: 400});
        if (action === 'put') service.text = data.text;
        return new Response(JSON.stringify({text: service.text}));
    };
    const localStorage = {
        getItem: (name: string) => kept.get(name) ?? null,
        setItem: (name: string, text: string) => void kept.set(name, text),
        removeItem: (name: string) => void kept.delete(name),
    };
    Object.assign(globalThis, {window: {}, fetch, localStorage});

    await open('boats');
    equal(notes.value, 'Left at the mill');
    service.refuse = 'Nobody answers.';
    write('boats', 'Right at the mill');
    await later(600);
    equal(refusal.value, 'Nobody answers.');
    equal(service.text, 'Left at the mill');

    service.refuse = '';
    await open('boats');
    equal(notes.value, 'Right at the mill');
    equal(service.text, 'Right at the mill');
    equal(refusal.value, '');
    equal(kept.size, 0);
});

test('an answer that comes late does not bring the notes on another game', async () => {
    const answers = new Map<string, (text: string) => void>();
    const fetch = (_: string, {body}: {body: string}) => new Promise<Response>(done => {
        answers.set(JSON.parse(body).data.gameId, text => done(new Response(JSON.stringify({text}))));
    });
    Object.assign(globalThis, {window: {}, fetch, localStorage: {getItem: () => null}});

    const both = [open('boats'), open('bears')];
    await later(0);
    answers.get('boats')!('Left at the mill');
    await later(0);
    equal(notes.value, null);
    answers.get('bears')!('Honey');
    await Promise.all(both);
    equal(notes.value, 'Honey');
});
