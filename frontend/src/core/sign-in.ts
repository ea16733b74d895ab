// How the player signs in, wherever that is offered.
import {invoke, type Refusal} from './api';
import {account} from './state';

export async function openSignIn() {
    await invoke('plugin:opener|open_url', {url: await invoke('native_auth_link')});
}

export async function signIn(remember: boolean) {
    account.value = await invoke('native_auth_begin', {remember});
    await openSignIn();
}

export async function cancelSignIn() {
    account.value = await invoke('native_auth_cancel');
}

/// By the sign-in that is remembered. Only where that is over, or cannot be renewed, it leads through the browser.
export async function goOnline() {
    try {
        account.value = await invoke('native_auth_go_online');
    } catch (problem) {
        const refusal = problem as Refusal;
        if (refusal.code !== 'not_reached')
            refusal.remedy = {label: 'Sign in with your browser', act: () => signIn(true)};
        throw refusal;
    }
    if (account.value.phase !== 'signed-in') await signIn(true);
}
