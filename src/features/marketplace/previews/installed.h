#pragma once
#include "marketplace/previews/records.h"

// Where previews lie, apart from the library: `marketplace-previews-v1/ACCOUNT/PUBLICATION/` in the data folder. Nobody
// is followed through a link there.
namespace previews {

inline constexpr const char *library_folder = "marketplace-previews-v1",
                            *files_folder = "game",           // in a preview: what was reviewed, and the player's saves
                            *backups_folder = "repair-backups";           // what repairs moved aside

// The preview's folder, which need not be there.
Result<Path> preview_folder(const Path& data_folder, const Target& target);
Result<Installation> load_installation(const Path& preview);

// Makes a folder there, unless there is one.
Result<> make_ordinary_folder(const Path& path);

// An installed preview of the same listing, as the service describes it. None of its files is read.
struct EarlierPreview { Path folder; Installation installation; };
Result<EarlierPreview> open_earlier_preview(const Path& data_folder, const Target& target, const Release& release);

}
