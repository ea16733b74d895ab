#include "app/folders.h"
#include "platform/folders.h"
#include "shell/configuration.h"

namespace app {

Result<Folders> Folders::find() {
    const auto own = [](platform::Folder folder) { return platform::folder(folder) / shell::identity.identifier; };
    Folders folders{own(platform::Folder::data), own(platform::Folder::configuration)};
    std::error_code failure = files::make_folders(folders.data);
    if (!failure) folders.data = std::filesystem::canonical(folders.data, failure);
    if (failure) return fail("Could not create local app storage.");
    return folders;
}

}
