/*
 * Judges paths, names and launch arguments that come from outside, and answers a usable value or a
 * refusal with a message. A chosen folder or program is resolved to its real path first, and the
 * checks after that look at the real one. Names from archives are judged as text;
 * join_archive_entry then also looks for links on the disk. Hashes of programs are remembered for
 * the whole process, under what the file looked like when it was read.
 */
#include "files/guards.h"
#include "base/about.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/guarded.h"
#include "base/text.h"
#include "files/look.h"
#include <algorithm>
#include <linux/magic.h>
#include <ranges>
#include <sys/vfs.h>

namespace files {
namespace {

// Doubled and trailing slashes do not count: "/a//b/" gives "a" and "b". The leading slash is lost
// too, so a caller must compare separately whether both paths are absolute.
std::vector<std::string_view> components(const std::string& path) {
    auto parts = split(path, '/');
    std::erase(parts, "");
    return parts;
}

Path real_path(const Path& path) {             // empty when there is none
    Failure failure;
    return std::filesystem::canonical(path, failure);
}

// Changes so close together may show the same times.
constexpr std::int64_t tick = 100'000'000;

// Windows drops spaces and dots at the end of a name, so "a." would land on "a". Colons and
// backslashes are not looked for here: archive_entry_path deals with them before it splits.
bool is_safe(std::string_view segment) {
    return !segment.empty() && segment != "." && segment != ".." && segment.back() != ' ' && segment.back() != '.' &&
           segment.find_first_of("<>\"|?*") == segment.npos && !is_device_name(segment) &&
           !segment.starts_with(own_file_prefix);
}

}

bool is_on_network(const Path& path) {
    constexpr std::uint32_t cifs = 0xff534d42, smb2 = 0xfe534d42, ceph = 0x00c36400;
    struct statfs disk;
    // A path that cannot be asked about counts as local, so callers must find out themselves
    // whether it exists.
    if (::statfs(path.c_str(), &disk) < 0) return false;
    auto kind = std::uint32_t(disk.f_type);
    return kind == NFS_SUPER_MAGIC || kind == SMB_SUPER_MAGIC || kind == cifs || kind == smb2 || kind == ceph ||
           kind == AFS_SUPER_MAGIC || kind == CODA_SUPER_MAGIC;
}

Result<std::string> sha256_file(const Path& path, const GoOn& go_on) {
    auto file = open_following(path);
    if (!file) return fail("The file cannot be read.");
    Sha256 digest;
    std::array<std::byte, 65'536> buffer;
    while (true) {
        auto got = file->read(buffer);
        if (!got) return fail("The file cannot be hashed.");
        // Asked once more with 0 at the end, so even an empty file can be interrupted. 100,000
        // bytes are reported as 65,536, 34,464 and 0.
        TRY(go_on(*got));
        if (*got == 0) return hex(digest.finish());
        digest.add(std::span(buffer).first(*got));
    }
}

namespace {

// What files held when they were read. A file that was replaced never looks the same again, so what nobody has asked
// for since so many others is forgotten.
class Digests {
public:
    std::optional<std::string> find(const Look& look) {
        if (const auto found = recent.find(look); found != recent.end()) return found->second;
        const auto found = earlier.find(look);
        if (found == earlier.end()) return std::nullopt;
        // A copy, because add() may replace `earlier` and destroy what `found` points to.
        std::string sha256 = found->second;
        add(look, sha256);
        return sha256;
    }
    void add(const Look& look, const std::string& sha256) {
        constexpr std::size_t most = 100'000;                 // more than the largest collection of mods has
        // The full map becomes the earlier one and the former earlier one is dropped, so at most
        // 200,000 hashes are held. Whatever find() meets in `earlier` moves up and outlives the
        // next change.
        if (recent.size() == most) earlier = std::exchange(recent, {});
        recent.emplace(look, sha256);
    }

private:
    std::map<Look, std::string> recent, earlier;
};

}

Result<std::string> sha256_of_program(const Path& path, const GoOn& go_on) {
    static Guarded<Digests> known(Rank::leaf, "The file cannot be hashed.");
    const auto look = look_of(path);
    // The lock is held for the lookup and later for the entry, not while the file is read. Two
    // threads may therefore hash the same file at once.
    if (look) if (auto sha256 = TRY(known.lock())->find(*look)) return std::move(*sha256);
    std::string sha256 = TRY(sha256_file(path, go_on));
    // Both sides are in nanoseconds. A file changed at 5.00 s whose hash is ready at 5.05 s is not
    // remembered, since another change within the tick could show the same time. The hash is still
    // answered.
    const bool is_settled = look && look->changed + tick < std::int64_t(now_unix_ms() * 1'000'000);
    if (is_settled && look_of(path) == look) TRY(known.lock())->add(*look, sha256);
    return sha256;
}

Result<Path> validate_local_folder(const Path& path) {
    Path folder = real_path(path);
    if (folder.empty()) return fail("The selected folder is unavailable.");
    if (is_on_network(folder)) return fail("Choose a local folder, not a network share.");
    // kind_of does not follow links, but the path is already resolved: a link to a folder passes,
    // and the answer names its target.
    if (kind_of(folder) != Kind::folder) return fail("Choose a folder.");
    return folder;
}

Result<Executable> validate_windows_executable(const Path& given) {
    // The name as given decides, not that of a link's target; ".EXE" passes too.
    if (ascii_lower(given.extension().native()) != ".exe") return fail("Choose a Windows .exe file.");
    const Path path = real_path(given);
    if (path.empty()) return fail("The executable cannot be found.", "other_program");
    if (is_on_network(path)) return fail("Choose a local executable, not a network share.");
    if (kind_of(path) != Kind::file) return fail("Choose a regular executable smaller than 1 GB.");
    auto file = open(path);
    auto size = file ? file->size() : std::unexpected(file.error());
    if (!size) return fail("The executable cannot be read.");
    if (*size >= 1'073'741'824) return fail("Choose a regular executable smaller than 1 GB.");

    std::array<std::uint8_t, 64> head;
    std::array<char, 4> signature;
    // A failed read and a short one both differ from the full size, so a file under 64 bytes is
    // refused here.
    if (file->read(std::as_writable_bytes(std::span(head))) != head.size() || head[0] != 'M' || head[1] != 'Z')
        return fail("This is not a Windows executable.");
    // Lowest byte first: 0, 1, 0, 0 gives 256. The last byte is made unsigned before the shift,
    // because 128 or more would not fit into an int there.
    std::uint32_t offset = head[60] | head[61] << 8 | head[62] << 16 | std::uint32_t(head[63]) << 24;
    if (offset > 1'048'576 || file->read_at(offset, std::as_writable_bytes(std::span(signature))) != signature.size())
        return fail("Invalid executable header.");
    if (signature != std::array{'P', 'E', '\0', '\0'}) return fail("This is not a Windows PE executable.");
    std::string sha256 = TRY(sha256_of_program(path));
    return Executable{path, std::move(sha256)};
}

// Splits much as a shell does, but expands nothing: -a "b c"d '' gives the three words "-a", "b
// cd" and an empty one.
Result<std::vector<std::string>> parse_launch_arguments(std::string_view text) {
    if (text.size() > 4096 || text.contains('\0'))
        return fail("Launch arguments are too long or contain invalid characters.");
    std::vector<std::string> words;
    bool in_word = false;
    char quote = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        // Inside quotation marks only the same mark ends them; the other kind is an ordinary
        // character.
        if (quote ? c == quote : c == '"' || c == '\'') {
            quote = quote ? 0 : c;
            if (!in_word) words.emplace_back();
            in_word = true;
            continue;
        }
        if (!quote && (c == ' ' || c == '\t' || c == '\n')) { in_word = false; continue; }
        // A comment begins only where a word could. The index stops just before the line break or
        // the end of the text, because the loop still adds one.
        if (!quote && !in_word && c == '#') { i = std::min(text.find('\n', i), text.size()) - 1; continue; }
        std::string_view taken = text.substr(i, 1);
        if (c == '\\' && quote != '\'') {
            // Nothing follows the backslash, so `quote` is set to make the check behind the loop
            // refuse the text.
            if (i + 1 == text.size()) { quote = c; break; }
            const char next = text[i + 1];
            if (next == '\n') { ++i; continue; }
            // Outside quotation marks the next character loses its meaning, whatever it is. Inside
            // double ones that holds for these four; before others the backslash stays, so "a\b"
            // keeps all three characters.
            if (!quote || std::string_view("$`\"\\").contains(next)) taken = text.substr(++i, 1);
        }
        if (!in_word) words.emplace_back();
        in_word = true;
        words.back() += taken;
    }
    if (quote) return fail("Close the quotation marks in your launch arguments.");
    if (words.size() > 32 || std::ranges::any_of(words, [](auto& word) { return word.size() > 1024; }))
        return fail("Use at most 32 launch arguments.");
    return words;
}

Path rebase_relocated_path(const RelocatedRoots& roots, const Path& path) {
    const auto parts = components(path.native());
    for (auto& [old, replacement] : std::views::reverse(roots)) {            // what lies in a folder comes after it
        const auto leading = components(old);
        // Compares whole parts, so "/games2" does not lie in "/games".
        if (path.is_absolute() != old.starts_with('/') || std::ranges::mismatch(parts, leading).in2 != leading.end())
            continue;
        const auto rest = std::span(parts).subspan(leading.size());
        // Such parts could lead out of the new folder again. If no root fits, the path comes back
        // unchanged.
        if (std::ranges::any_of(rest, [](auto part) { return part == "." || part == ".."; })) continue;
        Path moved = replacement;
        for (auto part : rest) moved /= part;
        return moved;
    }
    return path;
}

std::optional<Path> path_inside(const Path& folder, const Path& path) {
    auto [part, last] = std::ranges::mismatch(path, folder);
    // A folder written with a slash at its end has an empty last part, which may differ: "/a/b"
    // lies in "/a/" as "b".
    if (last != folder.end() && !last->empty()) return std::nullopt;
    Path inside;
    for (; part != path.end(); ++part) {
        if (*part == "..") return std::nullopt;
        inside /= *part;
    }
    return inside;
}

bool is_device_name(std::string_view given) {
    // Only what stands before the first dot counts: "NUL.tar.gz" is a device, "common.txt" is not.
    const std::string name = ascii_lower(given.substr(0, given.find('.')));
    if (name.starts_with("com") || name.starts_with("lpt"))
        return is_one_of(name.substr(3), {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9", "¹", "²", "³"});
    return is_one_of(name, {"con", "prn", "aux", "nul", "conin$", "conout$"});
}

Result<Path> archive_entry_path(std::string_view name) {
    const auto unsafe = about(name, fail("Archive contains an unsafe Windows path."));
    std::string text(name);
    // Backslashes count as separators and slashes at the end are dropped, so "a\b/" becomes "a/b".
    // An empty part in the middle, as in "a//b", is refused.
    std::ranges::replace(text, '\\', '/');
    if (text.empty() || text.size() > 480 || text.starts_with('/') || text.contains(':')) return unsafe;
    if (!is_valid_utf8(text) || !text_within(text, 1, 480)) return unsafe;
    while (text.ends_with('/')) text.pop_back();
    Path path;
    for (auto segment : split(text, '/')) {
        if (!is_safe(segment)) return unsafe;
        path /= segment;
    }
    return path;
}

Result<Path> check_archive_name(std::string_view name) {
    const auto unsafe = fail("The archive contains an unsafe filename.");
    if (name.size() > 240 || name.starts_with('/') || name.find_first_of(R"(\<>:"|?*)") != name.npos ||
        !is_valid_utf8(name) || !text_within(name, 1, 240))
        return unsafe;
    const auto is_plain = [](char c) { return is_letter(c) || is_digit(c); };
    // Slashes at the end are left out for the check alone; the answer keeps them. The test for a
    // last dot also catches "." and "..".
    for (auto part : split(name.substr(0, name.find_last_not_of('/') + 1), '/')) {
        if (part.empty() || part.back() == ' ' || part.back() == '.') return unsafe;
        // The rarer names of devices pass here: "CONOUT$", "COM²".
        if (is_device_name(part) && std::ranges::all_of(part.substr(0, part.find('.')), is_plain)) return unsafe;
    }
    return Path(name);
}

Result<Path> join_archive_entry(const Path& base, std::string_view name) {
    const Path entry = TRY(archive_entry_path(name));
    Path folder = base;
    const Path between = entry.parent_path();
    for (auto part = between.begin();; ++part) {
        // Comes before the test for the end, so that the last folder is looked at too: for "a/b/c"
        // these are `base`, "a" and "a/b" below it. The entry's own name is not checked for a
        // link.
        if (is_link(folder)) return about(folder.native(), fail("A linked directory cannot be used for installation."));
        if (part == between.end()) return base / entry;
        folder /= *part;
    }
}

Result<> check_library_folder(const Path& path) {
    if (!path.is_absolute()) return fail("Choose a local Windows drive for this library folder.");
    const auto unfit = fail("Tolvu library folders must be ordinary local folders without links.");
    // The walk below climbs by the written names, which ".." would make differ from the folders on
    // the disk.
    if (std::ranges::find(path, "..") != path.end()) return unfit;
    for (Path part = path; part.has_relative_path(); part = part.parent_path())
        if (is_link(part)) return about(part.native(), unfit);
    return {};
}

bool same_folder(const Path& a, const Path& b) {
    const std::string one = strip_verbatim_prefix(a), other = strip_verbatim_prefix(b);
    // One look is enough: if only one of them is on a drive, the second characters differ and so
    // do the paths.
    const bool on_drive = one.size() > 1 && one[1] == ':';
    return on_drive ? same_ignoring_ascii_case(one, other) : one == other;
}

std::string strip_verbatim_prefix(std::string path) {
    if (path.starts_with(R"(\\?\)") && is_valid_utf8(path)) path.erase(0, 4);
    return path;
}

}
