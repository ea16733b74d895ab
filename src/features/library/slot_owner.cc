/*
 * Keeps a small record in the data folder of whose saves lie in the slots. Changes go through the
 * same steps: read it, alter the copy, write it back.
 */
#include "library/slot_owner.h"
#include "store/state_files.h"

namespace library {
namespace {

constexpr auto& file = store::save_slots_file;

Result<> accept(const SlotOwner&) { return {}; }

}

constinit const json::Record SlotOwner::table = {"SlotOwner", json::lenient, {
    json::defaulted("account", &SlotOwner::account),
    json::defaulted("folders", &SlotOwner::folders),
    json::defaulted("hasUnsent", &SlotOwner::has_unsent)}};

SlotOwner read_slot_owner(const Path& data_folder) {
    // A record that cannot be loaded gives the empty owner, never an error.
    return store::load_or_begin_anew<SlotOwner>(data_folder / file.name, file.limit, accept).value_or(SlotOwner());
}

void write_slot_owner(const Path& data_folder, const SlotOwner& owner) {
    // An unchanged owner causes no write.
    if (owner != read_slot_owner(data_folder))
        (void)store::write_state_file(data_folder / file.name, owner, file.limit);
}

void note_unsent(const Path& data_folder, bool has_unsent) {
    SlotOwner owner = read_slot_owner(data_folder);
    owner.has_unsent = has_unsent;
    write_slot_owner(data_folder, owner);
}

void take_saves_along(const Path& data_folder, const files::RelocatedRoots& new_folders) {
    SlotOwner owner = read_slot_owner(data_folder);
    // Goes over a copy, since a folder inserted meanwhile could be visited and rebased again. The
    // old folders stay in the set.
    for (const Path& folder : std::set(owner.folders))
        owner.folders.insert(files::rebase_relocated_path(new_folders, folder));
    write_slot_owner(data_folder, owner);
}

}
