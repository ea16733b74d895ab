// The commands that the pages call, with their arguments and answers, and the events that they hear.

export type Commands = {
    'plugin:window|minimize': () => null;
    'plugin:window|toggle_maximize': () => null;
    'plugin:window|internal_toggle_maximize': () => null;
    'plugin:window|start_dragging': () => null;
    'plugin:window|is_maximized': () => boolean;
    'plugin:opener|open_url': (args: {url: string}) => null;

    close_launcher_window: () => null;
    quit_launcher: () => null;
};

export type Events = {
    'tolvu-native-account': null;
    'tolvu-window-lifecycle': null;
    'tolvu-request-quit': null;
    'tolvu-tray-error': string;
};
