#pragma once
#include "files/files.h"
#include "mod_folder/native_receipt.h"
#include "mod_formats/native_archive.h"

// Puts the two files of a mod with code of its own among a game's mods, and takes them away again. Every change is
// recorded first and goes on wherever it was cut off. No file of the player's is ever deleted or replaced: what leaves
// lies in the change's folder then, and what nobody expected stops the change.
namespace mod_folder {

using files::Path;

inline constexpr char native_files_conflict[] =
    "Tolvu preserved conflicting native mod files. Review the local copies before retrying.";
inline constexpr char native_change_staged[] = "The native mod change is safely staged. Close the game and retry.";

class NativeFiles {
public:
    // Keeps everybody else from changing the game's mods until it is destroyed.
    static Result<NativeFiles> open(const Path& mods, const mod_formats::Policy& policy);
    // That is installed there, unless the player changed or took away one of its files. Keeps nobody from anything.
    static std::optional<std::string> find_version(const Path& mods, const mod_formats::Policy& policy);

    // The one release that may be installed.
    const Generation& reviewed() const { return generation; }
    const Path& live_file(std::size_t index) const { return live[index]; }

    // A release is kept beside the mods before it goes live, and as long as it is the reviewed one.
    Result<> store_generation(const mod_formats::ReviewedBundle& bundle) const;
    Result<bool> is_stored() const;
    Result<Path> stored_file(std::size_t index) const;        // verified

    // What is installed or was before may be an earlier release, which can only leave.
    Result<NativeReceipt> load_receipt() const;
    enum class Live : std::uint8_t { intact, incomplete, changed };
    Result<Live> compare_live(const Generation& installed) const;

    // Records a change to the next release, or to none. With `repair`, files that the player changed make room too, but
    // never those that the launcher did not install.
    Result<> stage_change(const std::optional<Generation>& next, bool repair = false) const;
    // Carries out the recorded change, if there is one.
    Result<> advance_change() const;

private:
    NativeFiles(const Path& mods, const mod_formats::Policy& policy, files::File lock);
    Result<> save_receipt(const NativeReceipt& receipt) const;
    void clear_history(const NativeReceipt& receipt) const;
    Result<> do_phase(const NativeChange& change) const;
    Result<> retire(std::size_t index, const NativeChange& change) const;
    Result<> install(std::size_t index, const NativeChange& change) const;
    Path folder_of(const NativeChange& change) const { return state / ("change-" + change.id); }

    std::array<Path, 2> live;
    Path state, store;
    Generation generation;
    files::File lock;
};

// Whether the file is one of such a mod's, as it was installed, or belongs to what the launcher remembers of it. That may
// have files of the player's, which are no more the launcher's own than others that were changed.
bool is_native_file_or_record(const Path& file);
bool is_unchanged_native_file_or_record(const Path& file);

}
