# Starts the system's own OpenTTD: with the media of this folder alone, and with its settings where the Windows build
# that it stands in for would look.
here=$(dirname "$0")
chmod u+x "$here/engine"
documents=${USERPROFILE:-${WINEPREFIX:-$HOME/.wine}/drive_c/users/${USER:-$(id -un)}}/Documents
if [ ! -d "$documents" ]; then
    documents=$(xdg-user-dir DOCUMENTS)
    [ "$documents" = "$HOME" ] && documents=$HOME/Documents
fi
case " $* " in
    *" -c "*) ;;
    *) [ -e openttd.cfg ] || set -- -c "$documents/OpenTTD/openttd.cfg" "$@" ;;
esac
for argument; do                                        # paths may be spelled as Wine does: Z:\home\me\openttd.cfg
    shift
    case $argument in Z:*) argument=$(printf %s "${argument#Z:}" | tr '\\' /) ;; esac
    set -- "$@" "$argument"
done
exec "$here/engine" -X "$@"
