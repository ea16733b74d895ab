// The menu of the tray's icon: a small window beside the click, gone with the first choice.
import {signal} from '@preact/signals';
import {render} from 'preact';
import {useLayoutEffect, useRef} from 'preact/hooks';
import {invoke, listen} from '../core/api';
import {rowFor} from '../core/keyboard';
import type {TrayMenu, TrayRow} from '../core/records';
import {isMainWindowFree} from '../frame/before-restart';
import '../parts/direction';
import './tray-menu.css';

const menu = signal<TrayMenu | null>(null);
const refusal = signal('');

let openings = 0;

/// The core refuses after a moment while the library is busy; the menu opens as soon as it answers.
async function open() {
    const opening = ++openings;
    refusal.value = '';
    for (let tries = 20, now = null; tries && !now && opening === openings; --tries) {
        now = await invoke('tray_menu_model').catch(() => null);
        if (now?.active && opening === openings) menu.value = now;
    }
}

async function choose(id: string) {
    try {
        // The main window opens with its question.
        if (id === 'tolvu-update-install' && !await isMainWindowFree()) id = 'tolvu-open';
        await invoke('tray_menu_action', {ticket: menu.value!.ticket, id});
    } catch (refused) {
        refusal.value = (refused as Error).message;
    }
}

function Row({row}: {row: TrayRow}) {
    if (row.separator) return <hr />;
    if (row.children.length) return (
        <div role="group" aria-label={row.label}>
            <small>{row.label}</small>
            {row.children.map(child => <Row key={child.id} row={child} />)}
        </div>
    );
    return (
        <button type="button" role="menuitem" dir="auto" disabled={!row.enabled} onClick={() => choose(row.id)}
            onPointerMove={event => event.currentTarget.focus()}>
            {row.label}
        </button>
    );
}

function Menu() {
    const list = useRef<HTMLDivElement>(null);
    const now = menu.value;

    // A window that is still hidden gets no animation frames and late effects.
    useLayoutEffect(() => list.current?.focus(), [now?.ticket]);
    useLayoutEffect(() => {
        if (!now) return;
        const height = Math.ceil(list.current!.getBoundingClientRect().height);
        invoke('tray_menu_present', {ticket: now.ticket, height: Math.min(720, Math.max(160, height))}).catch(() => {});
    }, [now, refusal.value]);

    const steer = (event: KeyboardEvent) => {
        if (event.key === 'Escape') return void invoke('tray_menu_dismiss');
        const row = rowFor(event.key, [...list.current!.querySelectorAll<HTMLElement>('button:enabled')]);
        if (!row) return;
        event.preventDefault();
        row.focus();
    };
    // New rows with each opening: those of a hidden window would keep the look that they had.
    return now && (
        <div key={now.ticket} ref={list} class="tray-menu" role="menu" tabIndex={-1} onKeyDown={steer}>
            {now.rows.map((row, at) => <Row key={row.id || at} row={row} />)}
            {refusal.value && <p role="alert">{refusal}</p>}
        </div>
    );
}

listen('tolvu-tray-refresh', open);
render(<Menu />, document.body);
void open();
