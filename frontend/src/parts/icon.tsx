/// Drawn on a grid of 20 with a line of 1.5.
const drawings = {
    library: 'M3.5 4v12M7 4v12M10.5 4v12M13.2 4.6l3.3 11',
    catalogue: 'M10 17a7 7 0 1 0 0-14 7 7 0 0 0 0 14zM12.8 7.2l-1.6 4-4 1.6 1.6-4z',
    discover: 'M10 3.5l1.7 4.8L16.5 10l-4.8 1.7L10 16.5l-1.7-4.8L3.5 10l4.8-1.7zM15.8 3.2v2.6M14.5 4.5h2.6',
    web: 'M10 17a7 7 0 1 0 0-14 7 7 0 0 0 0 14zM3 10h14M10 3c2 2 3 4.3 3 7s-1 5-3 7c-2-2-3-4.3-3-7s1-5 3-7z',
    marketplace: 'M4 8v8h12V8M3 8l1.5-4h11L17 8a2.3 2.3 0 0 1-4.7 0 2.3 2.3 0 0 1-4.6 0A2.3 2.3 0 0 1 3 8zM8 16v-4.5h4V16',
    wishlist: 'M5.5 3.5h9v13L10 13.2 5.5 16.5z',
    community: 'M7.5 9.3a2.6 2.6 0 1 0 0-5.2 2.6 2.6 0 0 0 0 5.2zM2.5 15.9a5 5 0 0 1 10 0M12.6 4.4a2.6 2.6 0 0 1 0 4.7'
        + 'M14.2 11.6a5 5 0 0 1 3.3 4.3',
    downloads: 'M10 3.5v9M6.2 9l3.8 3.8L13.8 9M4 16.5h12',
    storage: 'M3.5 11.5h13v4.5h-13zM3.5 11.5L5.7 4h8.6l2.2 7.5M13.7 13.8h.1',
    settings: 'M4 6.5h6M14 6.5h2M4 13.5h2M10 13.5h6M12 8.5a2 2 0 1 0 0-4 2 2 0 0 0 0 4z'
        + 'M8 15.5a2 2 0 1 0 0-4 2 2 0 0 0 0 4z',
    search: 'M8.8 14a5.2 5.2 0 1 0 0-10.4 5.2 5.2 0 0 0 0 10.4zM12.7 12.7l3.8 3.8',
    person: 'M10 9.8a3.1 3.1 0 1 0 0-6.2 3.1 3.1 0 0 0 0 6.2zM4 16.4a6 6 0 0 1 12 0',
    bell: 'M4.5 14h11l-1.4-2.3V9a4.1 4.1 0 0 0-8.2 0v2.7zM8.6 16.6h2.8',
    chat: 'M4 4.5h12v9H9.5L6 16.5v-3H4z',
    send: 'M3.5 4l13 6-13 6 2.2-6zM5.7 10h5',
    plus: 'M10 4.5v11M4.5 10h11',
    close: 'M5.5 5.5l9 9M14.5 5.5l-9 9',
    minimise: 'M5 10.5h10',
    maximise: 'M5.5 5.5h9v9h-9z',
    back: 'M11.8 5L6.8 10l5 5',
    forward: 'M8.2 5l5 5-5 5',
    down: 'M5.5 8l4.5 4.5L14.5 8',
    up: 'M5.5 12L10 7.5l4.5 4.5',
    check: 'M4.5 10.5l3.6 3.6 7.4-8',
    star: 'M10 3.2l2.1 4.4 4.8.7-3.5 3.3.9 4.8L10 14.1l-4.3 2.3.9-4.8L3.1 8.3l4.8-.7z',
    folder: 'M3 5.5h5l1.5 2H17v8.5H3z',
    external: 'M8.5 4.5h-4v11h11v-4M11.5 3.5h5v5M16 4L9.5 10.5',
    refresh: 'M16 10a6 6 0 1 1-1.8-4.3M16.2 3.2v3.3h-3.3',
    grid: 'M3.5 3.5h5v5h-5zM11.5 3.5h5v5h-5zM3.5 11.5h5v5h-5zM11.5 11.5h5v5h-5z',
    list: 'M3.5 5.5h13M3.5 10h13M3.5 14.5h13',
    offline: 'M3 3l14 14M6 6.8a7.5 7.5 0 0 0-3 1.9M8 4.8c3.5-.5 6.8.8 9 3.9M6 11.8a5.5 5.5 0 0 1 3-1.7M10 15.5h.1',
    pin: 'M7 3.5h6M8 3.5v4.7L5.5 11.5h9L12 8.2V3.5M10 11.5v5',
    picture: 'M3.5 4.5h13v11h-13zM3.5 13l3.8-3.6 3.2 3 2.3-2 3.7 3.1M13 7.8h.1',
    trash: 'M4 6h12M8 6V3.8h4V6M5.5 6l.7 10.5h7.6L14.5 6',
} as const;

export type IconName = keyof typeof drawings | 'play' | 'stop' | 'pause' | 'more' | 'drag';

const dots = (...places: [x: number, y: number][]) =>
    places.map(([x, y]) => `M${x - 1.4} ${y}a1.4 1.4 0 1 0 2.8 0 1.4 1.4 0 0 0-2.8 0`).join('');

/// What a game does is solid, and so are dots.
const solid: Partial<Record<IconName, string>> = {
    play: 'M6.5 4.2v11.6c0 .5.5.8.9.5l8.9-5.8a.6.6 0 0 0 0-1L7.4 3.7c-.4-.3-.9 0-.9.5z',
    stop: 'M5.5 5.5h9v9h-9z',
    pause: 'M6 4.5h2.8v11H6zM11.2 4.5H14v11h-2.8z',
    more: dots([4.5, 10], [10, 10], [15.5, 10]),
    drag: dots([7.5, 5], [12.5, 5], [7.5, 10], [12.5, 10], [7.5, 15], [12.5, 15]),
};

export function Icon({name}: {name: IconName}) {
    const isSolid = name in solid;
    return (
        <svg class={isSolid ? 'icon solid' : 'icon'} viewBox="0 0 20 20" aria-hidden="true">
            <path d={isSolid ? solid[name] : drawings[name as keyof typeof drawings]} />
        </svg>
    );
}
