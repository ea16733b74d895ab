#pragma once
#include "shell/shell.h"

namespace shell {

// A shell without a screen: windows are records, and a script plays the player and the pages. It reads a JSON object a
// line from one descriptor and writes a JSON object a line to the other:
//
//     → {"id": 1, "window": "main", "command": "snapshot", "args": {}}
//     ← {"id": 1, "ok": …}   or   {"id": 1, "error": "Library busy."}   or   {"id": 1, "bytes": "Base64"}
//     ← {"id": 1, "code": "no_runner", "error": "Could not start the game."}          of refusals that have one
//     ← {"event": "tolvu-tray-refresh", "window": null, "payload": null}
//     → {"dialog": "/tmp/picked.exe"}          answers the next file dialog; null cancels it
//     → {"id": 2, "opened": true}              links and folders that were handed to the desktop so far
//     → {"id": 3, "windows": true}             floating ones also tell whether they accept clicks: "acceptsClicks"
//     → {"id": 4, "scheme": "raradu-media", "window": "main", "method": "GET", "address": "…", "headers": {}}
//     ← {"id": 4, "status": 200, "headers": {}, "body": "Base64"}        "app" serves the program's own pages
//     → {"monitors": [{"x": 0, "y": 0, "width": 1920, "height": 1080, "work": [0, 0, 1920, 1040], "scale": 1.5, "primary": true}]}
//     → {"focus": "main"}   {"close": "main"}   {"tray": {"click": "right", "x": 1900, "y": 1060}}   {"quit": true}
//     → {"panel": false}                       the desktop's panel ends, and with it the icon; true brings both back
//     → {"cursor": [1900, 1060]}               where the pointer is; nobody can tell before
//     → {"window": "main", "place": [0, 0, 1280, 840]}          the player moves a window, or sizes it
//     → {"desktop": {"front": 4242, "windows": [{"id": 4242, "pid": 123, "title": "Doom", "place": [100, 60, 1280, 720]}]}}
//                                              the windows of other programs; "visible", "minimised", "owned",
//                                              "fullScreen" and "kind" ("splash", "panel", "desktop") may tell more
//                                              of them, and "picture", a file, what it shows: each such line is a new
//                                              picture
//     → {"keys": "ctrl-shift-k"}               are down from now on; "" lets go
//     → {"taken": ["ctrl-shift-o"]}            combinations that another program has
//     → {"later": 3000}                        the program's clocks go ahead by so many milliseconds
//     → {"slept": 3000}                        the same for those that go on while the computer sleeps
//     → {"id": 6, "upscaled": true}            ← {"id": 6, "ok": {"place": [100, 60, 1280, 720], "picture": "Base64"}}
//                                              a game as it was drawn anew above it, as PNG; null while none is
//     → {"id": 5, "desktop": true}             ← {"id": 5, "ok": {"front": 4242, "keys": ["ctrl-shift-k"]}}
//
// A line that has an id gets an answer, whatever it says: null where there is nothing to tell.
// The end of the input is a normal quit, once everything that was asked has its answer. So is "quit", which waits only a
// moment for them.
std::unique_ptr<Shell> headless(int input, int output);

}
