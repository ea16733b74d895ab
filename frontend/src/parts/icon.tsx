/// Drawn on a grid of 20 with a line of 1.5.
const drawings = {
    library: 'M3.5 4v12M7 4v12M10.5 4v12M13.2 4.6l3.3 11',
    catalogue: 'M10 17a7 7 0 1 0 0-14 7 7 0 0 0 0 14zM12.8 7.2l-1.6 4-4 1.6 1.6-4z',
    wishlist: 'M5.5 3.5h9v13L10 13.2 5.5 16.500z',
    downloads: 'M10 3.500v9M6.200 9l3.800 3.800L13.800 9M4 16.500h12',
    storage: 'M3.500 11.500h13v4.500h-13zM3.500 11.500L5.700 4h8.600l2.200 7.500M13.700 13.800h.1',
    settings: 'M4 6.500h6M14 6.500h2M4 13.500h2M10 13.500h6M12 8.500a2 2 0 1 0 0-4 2 2 0 0 0 0 4zM8 15.500a2 2 0 1 0 0-4 2 2 0 0 0 0 4z',
    search: 'M8.800 14a5.200 5.200 0 1 0 0-10.400 5.200 5.200 0 0 0 0 10.400zM12.700 12.700l3.800 3.800',
    plus: 'M10 4.500v11M4.500 10h11',
    close: 'M5.500 5.500l9 9M14.500 5.500l-9 9',
    minimise: 'M5 10.500h10',
    maximise: 'M5.500 5.500h9v9h-9z',
    back: 'M11.800 5L6.800 10l5 5',
    forward: 'M8.200 5l5 5-5 5',
    down: 'M5.500 8l4.500 4.500L14.500 8',
    up: 'M5.500 12L10 7.500l4.500 4.500',
    more: 'M4.500 10h.1M10 10h.1M15.500 10h.1',
    check: 'M4.500 10.500l3.600 3.600 7.400-8',
    star: 'M10 3.200l2.100 4.400 4.800.7-3.500 3.300.9 4.800L10 14.100l-4.300 2.300.9-4.800L3.100 8.300l4.800-.7z',
    pin: 'M7 3.500h6M8 3.500v5l-2.500 3h9L12 8.500v-5M10 11.500v5.500',
    folder: 'M3 5.500h5l1.500 2H17v8.500H3z',
    external: 'M8.500 4.500h-4v11h11v-4M11.500 3.500h5v5M16 4L9.500 10.500',
    refresh: 'M16 10a6 6 0 1 1-1.800-4.300M16.200 3.200v3.300h-3.300',
    grid: 'M3.500 3.500h5v5h-5zM11.500 3.500h5v5h-5zM3.500 11.500h5v5h-5zM11.500 11.500h5v5h-5z',
    list: 'M3.500 5.500h13M3.500 10h13M3.500 14.500h13',
    account: 'M10 10a3.200 3.200 0 1 0 0-6.400A3.200 3.200 0 0 0 10 10zM3.800 16.500c.6-2.700 3-4 6.200-4s5.600 1.300 6.200 4',
    bell: 'M5 13.500c1-1 1.200-2.200 1.200-5a3.800 3.800 0 0 1 7.600 0c0 2.800.2 4 1.200 5zM8.500 16h3',
    offline: 'M3 3l14 14M6 6.800a7.500 7.500 0 0 0-3 1.900M8 4.800c3.500-.5 6.800.8 9 3.900M6 11.800a5.500 5.500 0 0 1 3-1.700M10 15.500h.1',
    clock: 'M10 17a7 7 0 1 0 0-14 7 7 0 0 0 0 14zM10 6v4.200l2.700 1.600',
    picture: 'M3.500 4.500h13v11h-13zM3.500 13l3.800-3.600 3.200 3 2.300-2 3.700 3.100M13 7.800h.1',
    trash: 'M4 6h12M8 6V3.800h4V6M5.500 6l.7 10.500h7.600L14.500 6',
    drag: 'M7.500 5h.1M12.500 5h.1M7.500 10h.1M12.500 10h.1M7.500 15h.1M12.500 15h.1',
} as const;

export type IconName = keyof typeof drawings | 'play' | 'stop' | 'pause';

/// The three that stand for what a game does are solid.
const solid: Partial<Record<IconName, string>> = {
    play: 'M6.500 4.200v11.600c0 .5.500.8.900.5l8.900-5.800a.6.6 0 0 0 0-1L7.400 3.700c-.4-.3-.9 0-.9.500z',
    stop: 'M5.500 5.500h9v9h-9z',
    pause: 'M6 4.500h2.800v11H6zM11.200 4.500H14v11h-2.800z',
};

export function Icon({name}: {name: IconName}) {
    const isSolid = name in solid;
    return (
        <svg class={isSolid ? 'icon solid' : 'icon'} viewBox="0 0 20 20" aria-hidden="true">
            <path d={isSolid ? solid[name] : drawings[name as keyof typeof drawings]} />
        </svg>
    );
}
