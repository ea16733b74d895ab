/*
 * Scales a chosen picture, stores it under the SHA-256 of its bytes and reads it back, whole or as
 * a small copy for lists. The PNG from prepare_artwork() goes to keep_artwork(), whose answer is
 * the name for the preferences. The name of a small copy follows from that of the large one, so
 * the preferences need not record it. clear_artwork() compares the folder with the names in the
 * document and removes artwork that is not among them.
 */
#include "preferences/artwork.h"
#include "base/digest.h"
#include "base/text.h"
#include "images/image.h"
#include <fmt/format.h>

namespace preferences {
namespace {

constexpr std::string_view unfinished = ".artwork-";          // what the names of temporary files begin with
constexpr std::uint64_t largest_file = 20'971'520, largest_shown = 8'388'607;
constexpr images::Limits limits{.longest_side = 8192, .decoded_bytes = 134'217'728};

files::Path new_temporary(const files::Path& folder) {
    return folder / fmt::format("{}{}.tmp", unfinished, Uuid::random().text());
}

// How the small copy of a picture is called, which is made for lists.
std::string small_name(const files::Path& name) { return "small-" + name.stem().native(); }

// A large picture is a digest with ".png", a small copy is "small-" (six characters) and the bare
// digest, without an ending because it may be a JPEG or a PNG. Files with other names are not
// taken for artwork, so clear_artwork() leaves them alone unless they are temporary.
bool is_artwork(std::string_view name) {
    if (name.starts_with("small-")) return is_sha256_text(name.substr(6));
    return name.ends_with(".png") && is_sha256_text(name.substr(0, name.size() - 4));
}

std::set<std::string> names_of_artwork(const PreferencesDocument& document) {
    std::set<std::string> names;
    const auto add = [&](const std::optional<std::string>& name) {
        // The small copy is named even if it was never made; a name without a file does no harm in
        // the comparison.
        if (name) names.insert({*name, small_name(*name)});
    };
    for (auto& [id, game] : document.games) {
        add(game.cover);
        if (!game.artwork) continue;
        for (auto& name : {game.artwork->hero, game.artwork->background, game.artwork->logo}) add(name);
    }
    return names;
}

// A pixel takes four bytes with its opacity last, so the bytes at 3, 7, 11 and so on are looked
// at. 255 is fully opaque.
bool is_opaque(const images::Image& image) {
    for (std::size_t at = 3; at < image.pixels.size(); at += 4)
        if (image.pixels[at] != 255) return false;
    return true;
}

std::optional<std::string> small_copy(std::string_view png) {
    const auto image = images::decode(png, limits);
    if (!image) return {};
    const auto small = images::scaled(*image, images::fitted(image->size, {768, 384}));
    // A JPEG cannot hold transparency, so a picture with even one pixel that is not opaque becomes
    // a PNG.
    return is_opaque(small) ? images::encode_jpeg(small, 90) : images::encode_png(small);
}

}

Result<std::string> prepare_artwork(const files::Path& picture, ArtworkKind role) {
    const std::string content = TRY(images::read_file(picture, largest_file, "Choose an image smaller than 20 MB."));
    const auto image = images::decode(content, limits);
    if (!image) return fail("Could not decode this image within the 8192px / 128 MB limit.");
    const images::Size box = role == ArtworkKind::logo ? images::Size{1024, 512} : images::Size{1280, 720};
    auto png = images::encode_png(images::scaled(*image, images::fitted(image->size, box)));
    if (!png) return fail("Could not prepare artwork.");
    return std::move(*png);
}

Result<std::string> keep_artwork(const files::Path& folder, std::string_view png) {
    if (files::make_folders(folder)) return fail("Could not create the artwork folder.");
    if (files::is_link(folder)) return fail("Artwork folder cannot be a link.");
    const std::string name = sha256_hex(png) + ".png";
    const files::Path path = folder / name;
    // The same name means the same content, so a file that is there already is used as it is once
    // its bytes are compared. A damaged one leads to an error and is not overwritten.
    if (files::kind_of(path) != files::Kind::missing) {
        if (files::read_whole(path, png.size()) != png) return fail("An existing artwork file could not be verified.");
        return name;
    }
    if (auto failed = files::place(path, png, new_temporary(folder)))
        return fail(failed == files::Step::create ? "Could not prepare the local artwork file." : "Could not save artwork.");
    return name;
}

void clear_artwork(const files::Path& folder, const PreferencesDocument& document) {
    // Through a link the removal below would reach into another folder.
    if (files::is_link(folder)) return;
    const auto shown = names_of_artwork(document);
    files::Failure failure;
    // If the folder is missing or cannot be read, the iterator equals its end and the loop stops
    // without an exception.
    for (std::filesystem::directory_iterator entry(folder, failure), end; entry != end; entry.increment(failure)) {
        const std::string name = entry->path().filename();
        // Temporary files go whatever their age, so nothing may be writing into the folder
        // meanwhile.
        if (name.starts_with(unfinished) || (is_artwork(name) && !shown.contains(name)))
            (void)files::remove(entry->path());
    }
}

std::optional<std::string> read_artwork(const files::Path& folder, const std::string& name) {
    auto content = files::read_whole(folder / name, largest_shown);
    // Only the eight bytes that open each PNG are checked; the rest may still fail to decode.
    return content && content->starts_with("\x89PNG\r\n\x1a\n") ? content : std::nullopt;
}

std::optional<std::string> read_cover(const files::Path& folder, const std::string& name) {
    const files::Path small = folder / small_name(name);
    // A small copy that is missing, too large or not recognised as an image is made again from the
    // large picture.
    if (auto copy = files::read_whole(small, largest_shown); copy && images::recognise(*copy)) return copy;
    auto whole = read_artwork(folder, name);
    auto copy = whole ? small_copy(*whole) : std::nullopt;
    // Without a small copy the answer is what read_artwork() gave: the large picture, or nothing.
    if (!copy) return whole;
    (void)files::place(small, *copy, new_temporary(folder));
    // Answered even if it could not be stored; the next call then makes it again.
    return copy;
}

}
