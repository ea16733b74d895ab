#include "saves/slot_write.h"
#include "base/digest.h"
#include "base/text.h"

namespace saves {
namespace {

// A file beside the one that it will be, gone with the value unless it took that place.
class Staged {
public:
    explicit Staged(Path path) : path(std::move(path)) {}
    Staged(Staged&& other) noexcept : path(std::exchange(other.path, {})) {}
    Staged& operator=(Staged&&) = delete;
    ~Staged() { if (!path.empty()) (void)files::remove(path); }

    files::Failure take_place(const Path& target, bool replace) {
        if (auto failure = (replace ? files::rename : files::rename_without_replace)(path, target)) return failure;
        path.clear();
        (void)files::flush_folder(target.parent_path());
        return {};
    }

private:
    Path path;
};

// ".tmp" and six hexadecimal digits.
std::string name_of_staged() { return ".tmp" + random_hex_token().substr(0, 6); }
bool is_name_of_staged(std::string_view name) {
    return name.size() == 10 && name.starts_with(".tmp") && name.find_first_not_of("0123456789abcdef", 4) == name.npos;
}

// What a killed launcher staged there: nobody else stages anything now.
void remove_leftovers(const Path& folder) {
    files::Failure failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const Path& path = entry->path();
        if (is_name_of_staged(path.filename().native()) && files::kind_of(path) == files::Kind::file)
            (void)files::remove(path);
    }
}

Result<Staged> stage_save_bytes(const Path& target, std::string_view content) {
    const Path folder = target.parent_path();
    if (folder.empty()) return fail("The save folder is unavailable.");
    remove_leftovers(folder);
    Path path = folder / name_of_staged();
    auto file = files::create(path, true);
    if (!file) return fail("Could not stage the restored save.");
    Staged staged(std::move(path));
    if (file->write(bytes_of(content)) || file->flush()) return fail("Could not flush the restored save.");
    return staged;
}

Result<> commit_staged_save(Staged staged, const Path& target, bool replace) {
    const auto failure = staged.take_place(target, replace);
    if (!failure) return {};
    if (replace) return fail("Could not replace the save. Close the game and try again.");
    if (failure == std::errc::file_exists) return fail(save_changed);
    return fail("Could not restore the empty save slot. Close the game and try again.");
}

// The history keeps the slot's previous copy before another save takes that place.
Result<> retain_in_history(const Path& slot_file, const std::string& copy) {
    const Path kept = history_copy_of(slot_file, sha256_hex(copy));
    if (!TRY(inspect_save_slot(kept))) {
        auto staged = stage_save_bytes(kept, copy);
        const auto failure = staged ? staged->take_place(kept, false) : std::make_error_code(std::errc::io_error);
        if (failure && failure != std::errc::file_exists) return fail("Could not retain the earlier local save.");
    }
    if (TRY(inspect_save_slot(kept)) != copy)
        return fail("The earlier save backup differs. Keep a copy before retrying.");
    return {};
}

Result<> retain(const Path& slot_file, const std::string& save) {
    const Path previous = previous_copy_of(slot_file);
    const auto copy = TRY(inspect_save_slot(previous));
    if (copy == save) return {};
    if (copy) TRY(retain_in_history(slot_file, *copy));
    return replace_file_with_bytes(previous, save);
}

}

Result<> replace_file_with_bytes(const Path& path, std::string_view content) {
    return commit_staged_save(TRY(stage_save_bytes(path, content)), path, true);
}

Result<std::optional<std::string>> inspect_expected_slot(const Path& slot_file,
                                                         const std::optional<std::string>& expected) {
    auto save = TRY(inspect_save_slot(slot_file));
    if ((save ? std::optional(sha256_hex(*save)) : std::nullopt) != expected) return fail(save_changed);
    return save;
}

Result<bool> write_slot_with_retention(const Path& slot_file, std::string_view save,
                                       const std::optional<std::string>& expected) {
    const auto before = TRY(inspect_expected_slot(slot_file, expected));
    if (save.size() > largest_save || !is_crispy_doom_save(save)) return fail("The cloud save could not be verified.");
    if (before == save) return false;
    if (before) TRY(retain(slot_file, *before));

    auto staged = TRY(stage_save_bytes(slot_file, save));
    if (TRY(inspect_save_slot(slot_file)) != before) return fail(save_changed);
    TRY(commit_staged_save(std::move(staged), slot_file, before.has_value()));
    return before.has_value();
}

Result<bool> restore_previous_local_copy(const Path& slot_file, const std::optional<std::string>& expected,
                                         std::string_view backup) {
    const auto copy = TRY(inspect_save_slot(previous_copy_of(slot_file)));
    if (!copy || sha256_hex(*copy) != backup) return fail(save_changed);
    return write_slot_with_retention(slot_file, *copy, expected);
}

Result<bool> restore_local_history_entry(const Path& slot_file, const std::optional<std::string>& expected,
                                         std::string_view backup) {
    if (!is_sha256_text(backup)) return fail(save_changed);
    const auto copy = TRY(inspect_save_slot(history_copy_of(slot_file, backup)));
    if (!copy || sha256_hex(*copy) != backup) return fail(save_changed);
    return write_slot_with_retention(slot_file, *copy, expected);
}

}
