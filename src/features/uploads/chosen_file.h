#pragma once
#include "files/files.h"
#include "uploads/records.h"

// Files that the player chose to send. Their kind is told by their first bytes, never by their names.
namespace uploads {

// Asked again and again while a file is read or sent; what it says ends the work.
using Check = std::function<Result<>()>;

struct Selection {
    std::string id;
    std::uint64_t owner;                                      // identity of the account that chose it
    FileInfo info;
    std::optional<std::string> preview;                       // a small picture, as a `data:` address
    files::File file;                                         // open for as long as somebody holds the selection
};

// An image, a film or captions.
Result<Selection> inspect_media_file(const files::Path& path, std::uint64_t owner, const Check& check);

// The selection as it was when it was chosen, in a private file on the disk of `folder`: what is sent from it is what
// was described, whatever happens to the player's own file meanwhile.
Result<files::File> copy_selected_file(const Selection& selection, const files::Path& folder, const Check& check);

// A build in a ZIP file, which is copied at once for the same reason.
struct ZipPackage {
    std::string id;
    FileInfo info;
    files::File copy;
};
Result<ZipPackage> inspect_zip_package(const files::Path& path, const files::Path& folder, const Check& check);

}
