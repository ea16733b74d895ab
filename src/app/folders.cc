#include "app/folders.h"
#include "shell/configuration.h"
#include <cstdlib>
#include <pwd.h>
#include <unistd.h>

namespace app {
namespace {

files::Path home() {
    if (const char* home = std::getenv("HOME"); home && *home == '/') return home;
    const passwd* user = getpwuid(getuid());
    return user ? user->pw_dir : "/";
}

files::Path base(const char* variable, const char* otherwise) {
    const char* named = std::getenv(variable);
    return (named && *named == '/' ? files::Path(named) : home() / otherwise) / shell::identity.identifier;
}

}

Result<Folders> Folders::find() {
    Folders folders{base("XDG_DATA_HOME", ".local/share"), base("XDG_CONFIG_HOME", ".config")};
    std::error_code failure;
    if (!files::make_folders(folders.data)) folders.data = std::filesystem::canonical(folders.data, failure);
    else failure = std::make_error_code(std::errc::io_error);
    if (failure) return fail("Could not create local app storage.");
    return folders;
}

}
