# The game itself, for any desktop that has Python and GTK 3.
started=$PWD
cd "$(dirname "$0")"
exec python3 - "$evening" "$started" <<'END'
from ctypes import CDLL, CFUNCTYPE, POINTER, c_char_p, c_double, c_int, c_int64, c_uint, c_ulong, c_void_p, byref
from json import dumps, loads
from math import sin
from os import listdir, path
from random import random, uniform
from sys import argv
from tempfile import NamedTemporaryFile
from time import monotonic
from zipfile import ZipFile

gtk, gobject, glib, cairo = (CDLL(name) for name in ('libgtk-3.so.0', 'libgobject-2.0.so.0', 'libglib-2.0.so.0', 'libcairo.so.2'))
WIDTH, HEIGHT, WATER = 720, 405, 230
evening, started = argv[1:]                             # it falls in the second release; where the game keeps its mods
start = monotonic()
boats = []


def function(library, name, *arguments, answer=None):
    found = getattr(library, name)
    found.argtypes, found.restype = arguments, answer
    return found


def load_mods():
    """What the enabled mods bring, by name. Of two that bring the same, the first in the order counts."""
    mods, kept = path.join(started, 'mods'), path.join(started, 'mods.json')
    if not path.exists(path.join(started, 'portable.txt')) or not path.isdir(mods):
        return {}
    found = {}
    for name in sorted(listdir(mods)):
        if name.endswith(('.rtz', '.nrm')):
            archive = ZipFile(path.join(mods, name))
            about = loads(archive.read('mod.json')) if 'mod.json' in archive.namelist() else {}
            found[about.get('id', path.splitext(name)[0])] = archive
    settings = loads(open(kept).read()) if path.exists(kept) else {}
    order, enabled = settings.setdefault('mod_order', []), settings.setdefault('enabled_mods', [])
    new = [name for name in found if name not in order]
    if new or not path.exists(kept):                    # else the launcher can still undo what it changed there
        order += new
        enabled += new
        with open(kept, 'w') as file:
            file.write(dumps(settings))
    used = [found[name] for name in reversed(order) if name in found and name in enabled]
    return {name: archive.read(name) for archive in used for name in archive.namelist()}


def load_picture(content):
    with NamedTemporaryFile() as file:
        file.write(content)
        file.flush()
        return function(cairo, 'cairo_image_surface_create_from_png', c_char_p, answer=c_void_p)(file.name.encode())


mods = load_mods()
sail = load_picture(mods['sail.png']) if 'sail.png' in mods else None       # 32 by 32 points
sky = [float(share) for share in mods.get('sky.txt', b'.05 .05 .06').split()]
places = [float(place) for place in mods.get('stars.txt', b'').split()]
stars = list(zip(places[::2], places[1::2]))

color = function(cairo, 'cairo_set_source_rgb', c_void_p, c_double, c_double, c_double)
move = function(cairo, 'cairo_move_to', c_void_p, c_double, c_double)
line = function(cairo, 'cairo_line_to', c_void_p, c_double, c_double)
arc = function(cairo, 'cairo_arc', c_void_p, *[c_double] * 5)
fill = function(cairo, 'cairo_fill', c_void_p)
paint = function(cairo, 'cairo_paint', c_void_p)
picture = function(cairo, 'cairo_set_source_surface', c_void_p, c_void_p, c_double, c_double)
connect = function(gobject, 'g_signal_connect_data', c_void_p, c_char_p, c_void_p, c_void_p, c_void_p, c_int, answer=c_ulong)
redraw = function(gtk, 'gtk_widget_queue_draw', c_void_p)
position = function(gtk, 'gdk_event_get_coords', c_void_p, POINTER(c_double), POINTER(c_double), answer=c_int)
key = function(gtk, 'gdk_event_get_keyval', c_void_p, POINTER(c_uint), answer=c_int)


def shape(context, shade, *points):
    if shade:
        color(context, *shade)
    move(context, *points[0])
    for point in points[1:]:
        line(context, *point)
    fill(context)


def light(context, x, y, size):
    color(context, .98, .87, .6)
    arc(context, x, y, size, 0, 7)
    fill(context)


def wave(x, time, row):
    return WATER + 28 * row + 7 * sin(x / 60 + time * (1 + row / 4) + row)


def draw(widget, context, data):
    time = monotonic() - start
    color(context, *sky)
    paint(context)
    for star in stars:
        light(context, *star, 1.5)
    if evening:
        light(context, 560, 90, 34)
    for row in range(6):
        for boat_row, begun, speed, size in boats:
            if boat_row == row:
                x = (speed * (time - begun)) % (WIDTH + 120) - 60
                y = wave(x, time, row) - 4
                shape(context, (.93, .93, .9), (x - size, y - size / 2), (x + size, y - size / 2), (x + size / 2, y + 4), (x - size / 2, y + 4))
                if sail:
                    picture(context, sail, x - 16, y - size / 2 - 32)
                shape(context, not sail and (.75, .76, .74), (x - size / 2, y - size / 2), (x, y - size * 1.3), (x + size / 2, y - size / 2))
                if evening:
                    light(context, x, y - size * 1.3, 4)
        water = [(x, wave(x, time, row)) for x in range(0, WIDTH + 20, 20)]
        shape(context, (.05 + row / 60, .32 + row / 25, .42 + row / 20), (0, HEIGHT), *water, (WIDTH + 20, HEIGHT))
    return 1


def launch(x=0.0, y=WATER):
    splash()
    speed = uniform(25, 70)
    boats.append((min(5, max(0, int((y - WATER) / 28))), monotonic() - start - (x + 60) / speed, speed, uniform(16, 30)))


def pressed(widget, event, data):
    x, y = c_double(), c_double()
    position(event, byref(x), byref(y))
    launch(x.value, y.value)
    with open('boats.sav', 'w') as save:
        save.write(str(len(boats)))
    return 1


def typed(widget, event, data):
    value = c_uint()
    key(event, byref(value))
    if value.value == 0xff1b:
        gtk.gtk_main_quit()
    return 0


def tick(data):
    redraw(window)
    return 1


def play_sounds():
    """The sea from now on, and what makes the sound of a new boat."""
    gst = CDLL('libgstreamer-1.0.so.0')
    function(gst, 'gst_init', c_void_p, c_void_p)(None, None)
    parse = function(gst, 'gst_parse_launch', c_char_p, c_void_p, answer=c_void_p)
    set_state = function(gst, 'gst_element_set_state', c_void_p, c_int, answer=c_int)
    sea, drop = (parse(source + b' ! rawaudioparse num-channels=1 ! autoaudiosink', None)
                 for source in (b'multifilesrc location=sea.pcm loop=true', b'filesrc location=drop.pcm'))
    set_state(sea, 4)
    set_state(drop, 4)
    seek = function(gst, 'gst_element_seek_simple', c_void_p, c_int, c_int, c_int64, answer=c_int)
    return lambda: seek(drop, 3, 1, 0)                  # from its start again


def saved_boats():
    try:
        with open('boats.sav') as save:
            return min(200, int(save.read()))
    except (OSError, ValueError):
        return 5


if not gtk.gtk_init_check(None, None):
    raise SystemExit('Paper Boats needs a desktop.')
window = function(gtk, 'gtk_window_new', c_int, answer=c_void_p)(0)
function(gtk, 'gtk_window_set_title', c_void_p, c_char_p)(window, b'Paper Boats')
function(gtk, 'gtk_window_set_default_size', c_void_p, c_int, c_int)(window, WIDTH, HEIGHT)
function(gtk, 'gtk_window_set_resizable', c_void_p, c_int)(window, 0)
function(gtk, 'gtk_widget_set_size_request', c_void_p, c_int, c_int)(window, WIDTH, HEIGHT)
function(gtk, 'gtk_widget_set_app_paintable', c_void_p, c_int)(window, 1)
function(gtk, 'gtk_widget_add_events', c_void_p, c_int)(window, 1 << 8)
try:
    splash = play_sounds()
except OSError:
    splash = int                                        # a desktop without GStreamer is a quiet one
for _ in range(saved_boats()):
    launch(random() * WIDTH, WATER + random() * 150)

handler = CFUNCTYPE(c_int, c_void_p, c_void_p, c_void_p)
handlers = {b'draw': handler(draw), b'button-press-event': handler(pressed), b'key-press-event': handler(typed),
            b'destroy': handler(lambda *_: gtk.gtk_main_quit() or 0)}
for signal, handle in handlers.items():
    connect(window, signal, handle, None, None, 0)
ticking = CFUNCTYPE(c_int, c_void_p)(tick)
function(glib, 'g_timeout_add', c_uint, c_void_p, c_void_p, answer=c_uint)(33, ticking, None)
function(gtk, 'gtk_widget_show_all', c_void_p)(window)
gtk.gtk_main()
END
