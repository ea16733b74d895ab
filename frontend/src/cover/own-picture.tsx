import type {ComponentChildren} from 'preact';
import {useSignal} from '@preact/signals';

interface Props {
    address: string | null;
    class?: string;
    alt?: string;
    /// What shows where there is no such picture, or where it does not load.
    children?: ComponentChildren;
}

export function OwnPicture({address, children, alt = '', ...rest}: Props) {
    const missing = useSignal('');
    if (!address || address === missing.value) return <>{children}</>;
    return <img {...rest} src={address} alt={alt} decoding="async" onError={() => (missing.value = address)} />;
}
