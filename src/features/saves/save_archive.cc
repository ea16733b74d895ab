/*
 * Packs saves of one Freedoom game into a ZIP with a manifest, and reads such a ZIP back only when
 * manifest and members agree. new_archive_copy describes a save, and pack_save_archive writes the
 * copies and then the manifest that lists them. Reading starts from the manifest and checks each
 * member against it; files on disk and archives in memory take the same way.
 */
#include "saves/save_archive.h"
#include "archive/zip.h"
#include "archive/zip_writer.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/ordinary_file.h"
#include "json/read.h"
#include <fmt/format.h>
#include <set>

namespace saves {

constinit const json::Record Save::table = {"Save", json::strict, {
    json::required("filename", &Save::filename),
    json::required("slot", &Save::slot),
    json::required("version", &Save::version),
    json::required("revision", &Save::revision),
    json::required("sha256", &Save::sha256),
    json::required("bytes", &Save::bytes),
    json::required("updatedAt", &Save::updated_at)}};

namespace {

constexpr std::string_view format = "tolvu-cloud-saves", manifest_name = "manifest.json";
constexpr std::uint64_t largest_manifest = 65'536;

struct Manifest {
    std::string format;
    // New archives get their version from this default, and read_manifest accepts no other.
    std::uint8_t version = 1;
    std::string game_id, exported_at;
    std::vector<Save> saves;
    static const json::Record table;
};
constinit const json::Record Manifest::table = {"Manifest", json::strict, {
    json::required("format", &Manifest::format),
    json::required("version", &Manifest::version),
    json::required("gameId", &Manifest::game_id),
    json::required("exportedAt", &Manifest::exported_at),
    json::required("saves", &Manifest::saves)}};

// Takes the next line off the text; nothing when it has no end.
std::optional<std::string_view> take_line(std::string_view& text) {
    const auto end = text.find('\n');
    if (end == text.npos) return std::nullopt;
    auto line = text.substr(0, end);
    text.remove_prefix(end + 1);
    // Lines may end either way: "a\r\nb\n" gives a and then b.
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

// --- Reading. Nothing is worth a sentence of its own: the archive is whole, or it is not.

std::optional<Manifest> read_manifest(const archive::Zip& zip, const FreedoomGame& game) {
    const auto text = zip.read_stored(manifest_name, largest_manifest);
    auto manifest = text ? json::read<Manifest>(*text) : fail("");
    if (!manifest || manifest->format != format || manifest->version != 1) return std::nullopt;
    // The manifest is an entry too: three saves need four entries. A member that the manifest does
    // not list makes the archive incomplete.
    const bool is_complete = manifest->game_id == game.install.game && manifest->saves.size() + 1 == zip.entries().size();
    return is_complete ? std::optional(std::move(*manifest)) : std::nullopt;
}

bool is_sound(const Save& save, const FreedoomGame& game) {
    // The name has to follow from slot and revision. As read_copies takes no revision twice, two
    // saves cannot point to the same member.
    return is_slot(save.slot) && save.bytes >= save_head && save.bytes <= largest_save &&
           save.filename == archive_member_name(game, save.slot, save.revision) && save.updated_at.size() <= 35;
}

std::optional<std::vector<ArchiveCopy>> read_copies(const archive::Input& input, const FreedoomGame& game) {
    const auto zip = input.size() <= largest_save_archive ? archive::Zip::open(input) : std::nullopt;
    // From one save with its manifest up to 128 saves with theirs.
    if (!zip || zip->entries().size() < 2 || zip->entries().size() > 129) return std::nullopt;
    auto manifest = read_manifest(*zip, game);
    if (!manifest) return std::nullopt;

    std::vector<ArchiveCopy> copies;
    std::set<std::pair<Slot, SaveVersion>> places;
    std::set<Uuid> revisions;
    std::uint64_t total = 0;
    for (Save& save : manifest->saves) {
        const bool is_new = places.emplace(save.slot, save.version).second && revisions.insert(save.revision).second;
        // The order counts: is_sound limits the size before it is added, and the sum is checked
        // before the member is read.
        if (!is_new || !is_sound(save, game) || (total += save.bytes) > most_saved_bytes) return std::nullopt;
        // The stated size is the limit for reading and must then be met exactly.
        auto content = zip->read_stored(save.filename, save.bytes);
        if (!content || content->size() != save.bytes || !is_freedoom_save(game, *content) ||
            sha256_hex(*content) != save.sha256)
            return std::nullopt;
        copies.push_back({std::move(save), std::move(*content)});
    }
    return copies;
}

const auto incomplete = fail("This ZIP is not a complete Tolvu backup for the selected Freedoom game.");

}

// The name counts from 1, slots from 0: slot 23 gives p3-s4.
std::string archive_member_name(const FreedoomGame& game, Slot slot, const Uuid& revision) {
    return fmt::format("{}-p{}-s{}-{}.dsg", game.member_name, slot / 10 + 1, slot % 10 + 1, revision.text());
}

bool is_freedoom_save(const FreedoomGame& game, std::string_view content) {
    if (!is_crispy_doom_save(content)) return false;
    // Split in two because a hex escape takes in all hex digits that follow, and the c of crispy
    // is one.
    constexpr std::string_view marker = "\x1d" "crispy-doom ", wad = "wadfilename ";
    const auto at = content.rfind(marker);
    // Without the marker a save does not name its levels and counts as Phase 1. The comparison is
    // by address, so a copy of freedoom_phase_1 would not match.
    if (at == content.npos) return &game.install == &freedoom_phase_1;
    content.remove_prefix(at + marker.size());
    // Initialised from left to right, each taking its line off content: first the version, then
    // the levels.
    const auto version = take_line(content), levels = take_line(content);
    return version && !version->empty() && levels && levels->starts_with(wad) &&
           ascii_lower(levels->substr(wad.size())) == game.install.levels;
}

ArchiveCopy new_archive_copy(const FreedoomGame& game, Slot slot, SaveVersion version, std::string content,
                             std::uint64_t written_at) {
    const Uuid revision = Uuid::random();
    // Braces are evaluated from left to right, so digest and size are taken before the content
    // moves away.
    return {{.filename = archive_member_name(game, slot, revision), .slot = slot, .version = version,
             .revision = revision, .sha256 = sha256_hex(content), .bytes = content.size(),
             .updated_at = date_time(written_at)},
            std::move(content)};
}

// To be readable again, an archive needs 1 to 128 copies, with no slot and version twice.
std::string pack_save_archive(const FreedoomGame& game, const std::vector<ArchiveCopy>& copies) {
    std::string packed;
    archive::ZipWriter zip([&](std::uint64_t offset, std::string_view bytes) {
        // Bytes may also go to an earlier offset, so the string never shrinks. With 100 bytes
        // there, 4 at offset 10 replace 10 to 13 and the size stays 100; 4 at offset 100 make it
        // 104.
        packed.resize(std::max<std::size_t>(packed.size(), offset + bytes.size()));
        packed.replace(offset, bytes.size(), bytes);
        return true;
    }, archive::ZipWriter::Sizes::plain);
    Manifest manifest{.format = std::string(format), .game_id = std::string(game.install.game),
                      .exported_at = date_time(now_unix_ms())};
    for (auto& [save, content] : copies) {
        zip.add(save.filename, content);
        manifest.saves.push_back(save);
    }
    // Comes last because the loop fills it; read_manifest finds it by name, wherever it stands.
    zip.add(std::string(manifest_name), json::compact(manifest));
    zip.finish();
    return packed;
}

Result<std::vector<ArchiveCopy>> read_save_archive_file(const Path& path, const FreedoomGame& game) {
    // A file that cannot be opened keeps its own error; later failures share one sentence.
    auto file = TRY(files::open_ordinary_file(path));
    if (ascii_lower(path.extension().native()) != ".zip") return incomplete;
    const auto input = archive::Input::of(std::move(file));
    auto copies = input ? read_copies(*input, game) : std::nullopt;
    if (!copies) return incomplete;
    return std::move(*copies);
}

Result<> check_cloud_save_archive(std::string_view archive) {
    // The copies are dropped, as only the verdict counts. Saves of another game than the first in
    // freedoom_games are refused.
    if (!read_copies(archive::Input(archive), freedoom_games[0])) return incomplete;
    return {};
}

}
