# Stands in for engines that play with the player's own data, and for the program that makes it out of a disc's image.
# What it does follows from its name.
cd "$(dirname "$0")"
plain() { printf %s "${1#Z:}" | tr '\\' /; }              # a path as Wine spells it: Z:\home\me\disc.iso
case "$(basename "$0")" in
    extractor.exe)                                      # --game NAME IMAGE
        for part in art sounds levels texts; do
            for share in 20 40 60 80 100; do
                echo "Extracting the $part: $share %"
                sleep 0.25
            done
        done
        mkdir -p data && cp "$(plain "$3")" "data/$2" && echo 'The game is ready.'
        exit ;;
    gk.exe) engine=OpenGOAL data=data/$2 ;;
    devilutionx.exe) engine=DevilutionX data=spawn.mpq ;;
    RigelEngine.exe) engine=RigelEngine data=$(plain "$1")/NUKEM2.CMP ;;
esac
exec python3 - "$engine" "$(head -c 200 "$data" 2>/dev/null || echo 'There is no game for it yet.')" <<'END'
from ctypes import CDLL, CFUNCTYPE, c_char_p, c_int, c_ulong, c_void_p
from sys import argv

gtk, gobject = CDLL('libgtk-3.so.0'), CDLL('libgobject-2.0.so.0')


def function(library, name, *arguments, answer=None):
    found = getattr(library, name)
    found.argtypes, found.restype = arguments, answer
    return found


if not gtk.gtk_init_check(None, None):
    raise SystemExit('This sample needs a desktop.')
window = function(gtk, 'gtk_window_new', c_int, answer=c_void_p)(0)
label = function(gtk, 'gtk_label_new', c_char_p, answer=c_void_p)(argv[2].encode())
function(gtk, 'gtk_window_set_title', c_void_p, c_char_p)(window, argv[1].encode())
function(gtk, 'gtk_window_set_default_size', c_void_p, c_int, c_int)(window, 640, 360)
function(gtk, 'gtk_container_add', c_void_p, c_void_p)(window, label)
closed = CFUNCTYPE(None, c_void_p, c_void_p)(lambda *_: gtk.gtk_main_quit())
function(gobject, 'g_signal_connect_data', c_void_p, c_char_p, c_void_p, c_void_p, c_void_p, c_int, answer=c_ulong)(
    window, b'destroy', closed, None, None, 0)
function(gtk, 'gtk_widget_show_all', c_void_p)(window)
gtk.gtk_main()
END
