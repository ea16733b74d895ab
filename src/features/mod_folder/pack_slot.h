#pragma once
#include "mod_folder/mods_folder.h"

// One pack among a game's mods, `tolvu-KEY.EXTENSION`, and the folder that remembers what the launcher did with it. A
// file is moved or deleted only when the receipt proves it to be the launcher's own; nothing is ever replaced.
namespace mod_folder {

enum class PackState : std::uint8_t { installed, staged, missing };

Path pack_file(const Path& mods, std::string_view key, std::string_view extension);

// Held while packs of the folder come and go, or change their order. Taken after a pack's own lock. Whoever has it is
// soon done: he is waited for, for two seconds at most.
Result<files::File> lock_activation(const Path& mods);
// Asked before that many bytes arrive: whether the disk takes them.
Result<> ensure_room(const Path& mods, std::uint64_t bytes);

// Keeps everybody else from the pack until it is destroyed.
class PackSlot {
public:
    // The key is a listing's id; the extension "rtz" or "nrm".
    static Result<PackSlot> open(const Path& mods, std::string_view key, std::string_view extension);

    const Path& pack_file() const { return pack; }
    Path incoming() const;                                    // the next pack, while it arrives
    Path retired() const;                                     // the one before, while it makes room
    Result<files::File> lock_activation() const { return mod_folder::lock_activation(pack.parent_path()); }
    Result<> ensure_room(std::uint64_t bytes) const { return mod_folder::ensure_room(pack.parent_path(), bytes); }

    Result<Receipt> receipt() const;
    Result<> write(const Receipt& receipt) const;

    // Whether the receipt's current pack stands there, unchanged. A file that is not it is a conflict.
    Result<bool> has_own_file(const Receipt& receipt) const;

    // An install: announce it, fill `incoming`, have it checked and flushed, and mark it as ready. From then on it goes
    // live by `complete_change`, or whenever the pack is settled next.
    Result<> announce(const Pack& next) const;                // there must be no pending change
    Result<> mark_ready() const;
    Result<Pack> complete_change(const Pack& next) const;

    // Goes on with a change that is ready and undoes one that is not, wherever it was cut off.
    Result<Receipt> settle_change() const;
    // The same, but undoes an install that is ready too, unless its pack stands there already.
    Result<Receipt> withdraw_change() const;

    Result<PackState> inspect(const Pack& wanted) const;      // withdraws a change to another pack
    // Whether `installed` is what remains, without the change to that publication.
    Result<bool> cancel_pending_install(const Pack& installed, std::string_view publication_id) const;

    // Copies a file in the pack's place that the player changed, or that the launcher did not put there, into the
    // pack's folder and records it as the current one: a repair may replace it then. `settled` has no pending change.
    Result<> back_up_modified(Receipt settled) const;

    Result<bool> is_recorded(const Pack& pack) const;         // as the current one, without a pending change
    Result<bool> is_intact(const Pack& pack) const;           // and its file is there
    // Whether it was there, or a file that `back_up_modified` recorded.
    Result<bool> is_repaired_by(const Pack& pack) const;

private:
    PackSlot(Path pack, Path state, files::File lock)
        : pack(std::move(pack)), state(std::move(state)), lock(std::move(lock)) {}
    Result<> carry_out(const Receipt& receipt) const;
    Result<> withdraw(Receipt receipt) const;
    Result<Pack> copy_modified(const Path& backup) const;
    Path pack, state;
    files::File lock;
};

// Seen from outside, while somebody may have the pack to himself: the bytes of the next one, as long as it arrives, and
// whether a change was cut off when the old one had made room and the new one was not in its place.
std::optional<std::uint64_t> arrived_bytes(const Path& mods, std::string_view key);
bool is_between_packs(const Path& mods, std::string_view key);

// Whether the file's place is one of the launcher's own among a game's mods: that of a pack, or of what it remembers.
bool is_pack_or_record(const Path& file);
// The same for what is still as the launcher left it.
bool is_unchanged_pack_or_record(const Path& file);

// Whether the launcher remembers anything of the pack there: that it is installed, or on its way.
bool has_record(const Path& mods, std::string_view key);

// The pack that the launcher put there, unless the player changed or took away its file. Seen from outside, too.
std::optional<Pack> find_own_pack(const Path& mods, std::string_view key, std::string_view extension);

// A player's own file that made room for a repair. It stays where it is when the game moves on to another version.
bool is_repair_backup(const Path& file);

// Whether the Workshop's pack is installed and nothing is being done with it.
bool is_current(const Path& mods, std::string_view listing_id, const Pack& pack);

}
