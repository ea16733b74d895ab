#include "engines/openmw/component_import.h"
#include "engines/openmw/packages.h"
#include "engines/openmw/pending_imports.h"
#include "fuzz/targets.h"
#include "support/folder.h"

using namespace engines::openmw;

namespace {

std::size_t count_entries(const Path& folder) {
    std::filesystem::directory_iterator entries(folder);
    return std::distance(begin(entries), end(entries));
}

}

// The input is a mod's archive, of either format. It becomes a plan whose components are all packages as they should be,
// or nothing stays of it.
void fuzz_openmw_import(std::string_view input) {
    TemporaryFolder folder;
    const Path archive = folder / (input.starts_with("7z") ? "mod.7z" : "mod.zip"), storage = folder / "storage";
    write_text(archive, input);
    const auto plan = prepare_pending_import(storage, archive, {"evening", {}, 1});
    must(count_entries(storage / "imports") == (plan ? 1 : 0));
    must(count_entries(storage) == 1 && count_entries(folder.path) == 2);
    if (!plan) return;
    for (auto& component : plan->components) {
        const auto package = finish_pending_import(storage, plan->token, {component.id}, {"evening", {}, 1});
        must(!package || verify_imported_package(storage, *package));
    }
}
