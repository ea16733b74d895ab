import {equal} from 'node:assert/strict';
import {test} from 'node:test';
import {agree, notes, open, refusal, write} from '../src/library/notebook';

const later = (milliseconds: number) => new Promise(done => setTimeout(done, milliseconds));

const kept = new Map<string, string>(), service = {text: '', refuse: '', loses: false, answers: Promise.resolve()};
const fetch = async (_: string, {body}: {body: string}) => {
    const {action, data} = JSON.parse(body);
    await service.answers;
    if (service.refuse) return new Response(JSON.stringify(service.refuse), {status: 400});
    if (action === 'put') service.text = data.text;
    if (service.loses) return new Response(JSON.stringify('Nobody answers.'), {status: 400});
    return new Response(JSON.stringify({text: service.text}));
};
const localStorage = {
    getItem: (name: string) => kept.get(name) ?? null,
    setItem: (name: string, text: string) => void kept.set(name, text),
    removeItem: (name: string) => void kept.delete(name),
};
Object.assign(globalThis, {window: {}, localStorage});

function begin() {
    kept.clear();
    Object.assign(service, {text: 'Left at the mill', refuse: '', loses: false, answers: Promise.resolve()});
    Object.assign(globalThis, {fetch});
}

test('notes that the service did not take stay here, and are sent when it answers again', async () => {
    begin();
    await open('boats');
    equal(notes.value, 'Left at the mill');
    service.refuse = 'Nobody answers.';
    write('boats', 'Right at the mill');
    await later(600);
    equal(refusal.value, 'Nobody answers.');
    equal(service.text, 'Left at the mill');

    service.refuse = '';
    await agree('boats');
    equal(notes.value, 'Right at the mill');
    equal(service.text, 'Right at the mill');
    equal(refusal.value, '');
});

test('notes can be read and written before the service answers, whose own are not lost', async () => {
    begin();
    await open('boats');
    await open('bears');
    let answer = () => {};
    service.answers = new Promise(done => (answer = done));
    service.text = 'Left at the mill, then north';
    const read = open('boats');
    equal(notes.value, 'Left at the mill');
    answer();
    await read;
    equal(notes.value, 'Left at the mill, then north');

    for (const [elsewhere, here, both] of [
        ['Left at the mill, then north', 'The code is 4711', 'The code is 4711'],
        ['Ask the miller', 'The code is 4712', 'Ask the miller\n\nThe code is 4712'],
        ['Ask the miller\n\nThe code is 4712, not 4711', 'The code is 4712',
            'Ask the miller\n\nThe code is 4712, not 4711'],
    ]) {
        service.text = elsewhere;
        service.answers = new Promise(done => (answer = done));
        const opened = open('boats');
        write('boats', here);
        answer();
        await opened;
        equal(notes.value, both);
        equal(service.text, both);
    }
});

test('what another computer has written since is kept when this one writes on', async () => {
    begin();
    await open('boats');
    const now = Date.now;
    Date.now = () => now() + 4000;
    service.text = 'Left at the mill, second pier';
    write('boats', 'Left at the mill and bring rope');
    await agree('boats');
    equal(service.text, 'Left at the mill, second pier\n\nLeft at the mill and bring rope');
    equal(notes.value, service.text);
    Date.now = now;
});

test('notes that arrived without an answer are no other computer’s', async () => {
    begin();
    await open('boats');
    service.loses = true;
    write('boats', 'Right at the mill');
    await agree('boats');
    equal(service.text, 'Right at the mill');
    service.loses = false;
    write('boats', 'Right after the mill');
    await agree('boats');
    equal(service.text, 'Right after the mill');
});

test('an answer that comes late does not bring the notes on another game', async () => {
    begin();
    const answers = new Map<string, (text: string) => void>();
    const fetch = (_: string, {body}: {body: string}) => new Promise<Response>(done => {
        answers.set(JSON.parse(body).data.gameId, text => done(new Response(JSON.stringify({text}))));
    });
    Object.assign(globalThis, {fetch});

    const both = [open('boats'), open('bears')];
    await later(0);
    answers.get('boats')!('Left at the mill');
    await later(0);
    equal(notes.value, '');
    answers.get('bears')!('Honey');
    await Promise.all(both);
    equal(notes.value, 'Honey');
});
