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
    // Notes, pictures and films lie there as the web view and other programs write them. Some disks keep no rights.
    for (auto& folder : {folders.data, folders.configuration}) {
        (void)files::make_folders(folder);
        std::filesystem::permissions(folder, std::filesystem::perms::owner_all, failure);
    }
    return folders;
}

}
