#pragma once
#include "library/records.h"
#include <set>
#include <span>

namespace storage {

using files::Path;

// What a game still uses in one of its earlier versions. All paths are below that version's folder.
class FilesInUse {
public:
    // With all that is in it, and what is called like it: "a.sav" and "a-01.state" beside "a.rom", but not "ab.rom".
    // The empty path stands for everything.
    void add(const Path& place);
    bool have(const Path& place) const;
    bool empty() const { return places.empty(); }

private:
    std::set<std::string> places;                             // in small letters, without their endings
};

struct EarlierVersion {
    Path root;
    Path program = {};                                        // below it, where that is known
};

// Many programs write down whole paths when they first start, and go on saving there after updates. This reads the
// settings of a game, also those in the versions that the player can play, the current one first. It answers for each
// of the earlier ones what they name there:
// - A settings file that names one or two versions may mean anything in them: all of it is in use.
// - One that names more lists what was opened lately. Of each place in it only the first and the last version are in
//   use, or every update would leave one more copy of the player's files for ever.
// In doubt something is in use, and while settings are being written, nobody can tell. It reads many small files, so
// nobody on its thread may hold Core.
Result<std::vector<FilesInUse>> find_files_in_use(std::span<const EarlierVersion> earlier,
                                                  std::span<const library::InstalledVersion* const> present,
                                                  const Path& data_folder, const files::GoOn& go_on);

}
