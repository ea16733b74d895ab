/*
 * Checks a file that was picked for upload and prepares it. Both inspect functions go through
 * open_chosen, which tests the place, opens the file and bounds its size; after that they read the
 * open file and use the path just for its name. A media file is typed, hashed and previewed where
 * it lies, and copy_selected_file later copies it and compares the hash. A ZIP is copied and
 * hashed at once, in one pass. The check callback runs between steps and before each piece, so
 * that its failure ends the work early.
 */
#include "uploads/chosen_file.h"
#include "base/base64.h"
#include "base/digest.h"
#include "base/text.h"
#include "base/uuid.h"
#include "files/guards.h"
#include "images/image.h"
#include <array>

namespace uploads {
namespace {

// 134,217,728 bytes are 128 MiB, the bound for media and ZIP alike; size_limit then applies the
// one for the media type.
constexpr std::uint64_t largest_file = 134'217'728, smallest_zip = 22, smallest_media = 16;
constexpr std::size_t piece_size = 65'536;

// ---- Where it may lie

// What the text alone tells. A path with a drive letter is local, but there is no such place on this computer.
Result<> check_local_text(std::string_view path) {
    std::string_view rest = path;
    const bool is_verbatim = rest.starts_with(R"(\\?\)");
    if (is_verbatim) rest.remove_prefix(4);
    if (rest.size() > 2 && is_letter(rest[0]) && rest[1] == ':' && (rest[2] == '\\' || rest[2] == '/')) return {};
    if (is_verbatim || path.starts_with(R"(\\)")) return fail("Choose a local media file.");
    if (!path.starts_with('/')) return fail("Choose a regular file on this computer, not a network location.");
    return {};
}

Result<> check_place(const files::Path& path) {
    TRY(check_local_text(path.native()));
    if (files::is_on_network(path))
        return fail("Copy this media to a local drive before selecting it; network drives are not supported.");
    files::Path part;
    // Looks at each step of the path, so that a link in any folder on the way is found: for
    // /home/a.png these are /, /home and /home/a.png.
    for (auto& name : path) {
        part /= name;
        switch (files::kind_of(part)) {
            case files::Kind::missing: case files::Kind::unreadable: return fail("The selected media is unavailable.");
            case files::Kind::link: return fail("Choose media outside linked or cloud-placeholder folders.");
            default: break;
        }
    }
    return {};
}

// ---- What it is

struct MediaType { std::string_view kind, mime; };
// WebP needs RIFF at 0 and WEBP at 8, and the four bytes between them are not looked at. MP4 is
// told by ftyp at 4.
struct Signature { MediaType type; std::string_view beginning; std::size_t offset; std::string_view then; };
constexpr Signature signatures[] = {
    {{"image", "image/png"}, "\x89PNG\r\n\x1a\n", 0, ""},
    {{"image", "image/jpeg"}, "\xff\xd8\xff", 0, ""},
    {{"image", "image/webp"}, "RIFF", 8, "WEBP"},
    {{"video", "video/mp4"}, "", 4, "ftyp"},
};

// Needs the 16 bytes that smallest_media ensures: substr throws when the offset is past the end,
// and the character after WEBVTT is read without a test of the length. Dropping a byte order mark
// still leaves 13.
std::optional<MediaType> sniff_media_type(std::string_view start) {
    for (auto& [type, beginning, offset, then] : signatures)
        if (start.starts_with(beginning) && start.substr(offset).starts_with(then)) return type;
    if (start.starts_with("\xEF\xBB\xBF")) start.remove_prefix(3);
    constexpr std::string_view captions = "WEBVTT", white_space = "\t\n\f\r ";
    // The word must end there: WEBVTT and a line break pass, WEBVTTX does not.
    if (start.starts_with(captions) && white_space.contains(start[captions.size()]))
        return MediaType{"captions", "text/vtt"};
    return std::nullopt;
}

// Leaves out both kinds of slash and what text_within refuses, so a\b.png becomes ab.png.
// Characters left out do not count towards the 120, and a name of which nothing remains is an
// error.
Result<std::string> display_name(const files::Path& path) {
    constexpr std::size_t longest = 120;
    const std::string whole = valid_utf8(path.filename().native());
    std::string name;
    std::size_t kept = 0;
    for (std::string_view rest = whole; !rest.empty() && kept < longest;) {
        const auto character = first_characters(rest, 1);
        rest.remove_prefix(character.size());
        if (!text_within(character, 1, 1) || character == "/" || character == "\\") continue;
        name += character;
        ++kept;
    }
    if (name.empty()) return fail("Choose a named local file.");
    return name;
}

// Small, and without transparency: it lies on the page's own dark ground.
std::optional<std::string> make_preview(std::string_view content) {
    constexpr std::array<unsigned, 3> ground{16, 23, 25};
    constexpr std::size_t largest_preview = 262'144;
    // The limits keep a small file from unfolding into a huge picture: 4096 by 4096 at four bytes
    // a pixel comes to exactly 67,108,864. A picture that cannot be decoded has no preview, but
    // inspect_media_file goes on without one.
    const auto whole = images::decode(content, {.longest_side = 8'192, .decoded_bytes = 67'108'864});
    if (!whole) return std::nullopt;
    images::Image small = images::scaled(*whole, images::fitted(whole->size, {320, 180}));
    for (std::size_t i = 0; i < small.pixels.size(); i += 4) {
        // Reads the old opacity and makes the pixel opaque in one step.
        const unsigned opacity = std::exchange(small.pixels[i + 3], 255);
        for (std::size_t colour = 0; colour < 3; ++colour) {
            auto& value = small.pixels[i + colour];
            // Adding 127 rounds to the nearest: 200 at opacity 128 over a ground of 16 gives
            // (25600 + 2032 + 127) / 255 = 108. Opacity 255 keeps the colour, 0 gives the ground.
            value = std::uint8_t((value * opacity + ground[colour] * (255 - opacity) + 127) / 255);
        }
    }
    const auto jpeg = images::encode_jpeg(small, 75);
    // Measured before Base64, which adds a third: 262,144 bytes become 349,528 characters.
    if (!jpeg || jpeg->size() > largest_preview) return std::nullopt;
    return "data:image/jpeg;base64," + base64(*jpeg);
}

// ---- Reading it

// Gives each piece of the file to `take` and answers the SHA-256 of all. The file must still have that size.
Result<std::string> read_completely(const files::File& file, std::uint64_t size, const Check& check,
                                    const std::function<Result<>(std::span<const std::byte>)>& take) {
    std::vector<std::byte> piece(piece_size);
    Sha256 digest;
    // Goes on until a read gives nothing, so that a file that has grown is noticed too. With full
    // reads, 100,000 bytes come as 65,536, then 34,464, then the empty read that ends the loop.
    for (std::uint64_t total = 0;;) {
        TRY(check());
        const auto count = file.read_at(total, piece);
        if (!count) return fail("The selected file could not be read completely.");
        if (*count == 0 && total != size)
            return fail("The selected file is incomplete or changed. Reselect the original file.");
        if (*count == 0) return hex(digest.finish());
        // Tested before take is called, so a piece that goes beyond the expected size is not
        // handed on.
        if ((total += *count) > size) return fail("The selected file changed size. Reselect the original file.");
        const auto read = std::span(piece).first(*count);
        digest.add(read);
        TRY(take(read));
    }
}

struct Copy { files::File file; std::string sha256; };

// The digest is made from the same pieces that are written, so it describes the copy even if the
// original changes meanwhile.
Result<Copy> copy_privately(const files::File& from, std::uint64_t size, const files::Path& folder,
                            const Check& check) {
    TRY(files::ensure_free_space(folder, size, "this upload"));
    auto copy = files::unnamed(folder);
    if (!copy) return fail("Private upload storage is not writable.");
    std::string sha256 = TRY(read_completely(from, size, check, [&](auto piece) -> Result<> {
        // write answers with an error, so a true value means that it failed.
        if (copy->write(piece)) return fail("Private upload storage is not writable.");
        return {};
    }));
    return Copy{std::move(*copy), std::move(sha256)};
}

// What differs between the files that can be chosen.
struct Wording { const char *uninspected, *wrong_size; std::uint64_t smallest; };
constexpr Wording media_wording = {
    "The selected media cannot be inspected.",
    "Choose an image up to 32 MB, an MP4 up to 128 MB, or captions up to 1 MB.", smallest_media};
constexpr Wording zip_wording = {
    "Could not inspect the selected ZIP.", "Choose a ZIP-format package up to 128 MiB.", smallest_zip};

struct Opened { files::File file; std::uint64_t size; };

// The place is checked before anything is opened. The size is asked of the open file and not of
// the path, so it belongs to the file that is read later.
Result<Opened> open_chosen(const files::Path& path, const Wording& wording, const Check& check) {
    TRY(check_place(path));
    TRY(check());
    auto file = files::open(path);
    if (!file && file.error() == std::errc::not_supported) return fail(wording.wrong_size);     // a folder or device
    if (!file) return fail("The selected file cannot be read. Close other programs using it and try again.");
    const auto size = file->size();
    if (!size) return fail(wording.uninspected);
    if (*size < wording.smallest || *size > largest_file) return fail(wording.wrong_size);
    return Opened{std::move(*file), *size};
}

}

Result<Selection> inspect_media_file(const files::Path& path, std::uint64_t owner, const Check& check) {
    auto [file, size] = TRY(open_chosen(path, media_wording, check));
    std::string name = TRY(display_name(path));
    std::array<char, 32> start;
    const auto count = file.read_at(0, std::as_writable_bytes(std::span(start)));
    if (!count) return fail("Could not inspect this file's format.");
    if (*count < smallest_media) return fail(media_wording.wrong_size);        // it has shrunk
    const auto type = sniff_media_type({start.data(), *count});
    if (!type) return fail("Choose a PNG, JPEG, WebP, H.264 MP4 or WebVTT file.");
    // Must come before the reading below, which gathers a whole image in memory: this limit bounds
    // how much that can be.
    if (size > size_limit(type->kind)) return fail("This file exceeds the size limit for its media type.");

    const bool is_image = type->kind == "image";
    std::string image;
    std::string sha256 = TRY(read_completely(file, size, check, [&](auto piece) -> Result<> {
        if (is_image) image += text_of(piece);
        return {};
    }));
    FileInfo info{std::move(name), std::string(type->kind), std::string(type->mime), size, std::move(sha256)};
    if (!is_valid(info)) return fail("This media file has invalid metadata.");
    auto preview = is_image ? make_preview(image) : std::nullopt;
    // Making the preview does not call check, so a stop during it is noticed here.
    TRY(check());
    // The open file goes along, so that copy_selected_file reads that one and not whatever lies at
    // the path by then.
    return Selection{Uuid::random().text(), owner, std::move(info), std::move(preview), std::move(file)};
}

Result<files::File> copy_selected_file(const Selection& selection, const files::Path& folder, const Check& check) {
    auto copy = TRY(copy_privately(selection.file, selection.info.size_bytes, folder, check));
    // The size was compared while reading; the hash also finds a change that kept the length.
    if (copy.sha256 != selection.info.sha256)
        return fail("The selected file changed. Choose the original file again before uploading.");
    TRY(check());
    return std::move(copy.file);
}

// Unlike a media file, a ZIP is copied right away. Its hash and its copy come from one reading, so
// there is no earlier hash to compare with.
Result<ZipPackage> inspect_zip_package(const files::Path& path, const files::Path& folder, const Check& check) {
    auto [file, size] = TRY(open_chosen(path, zip_wording, check));
    std::array<char, 4> start;
    const auto count = file.read_at(0, std::as_writable_bytes(std::span(start)));
    // A file that gives fewer than four bytes makes a shorter text, which cannot match.
    if (!count || std::string_view(start.data(), *count) != "PK\x03\x04") return fail(zip_wording.wrong_size);
    auto copy = TRY(copy_privately(file, size, folder, check));
    TRY(check());
    std::string name = TRY(display_name(path));
    return ZipPackage{Uuid::random().text(),
                      {std::move(name), "zip", "application/zip", size, std::move(copy.sha256)},
                      std::move(copy.file)};
}

}
