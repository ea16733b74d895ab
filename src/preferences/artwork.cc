/*
 * Turns a chosen picture into a PNG of bounded size and keeps it in a folder under a name made
 * from its content. `prepare_artwork` gives the bytes, `keep_artwork` stores them and returns the
 * name, and `read_artwork` finds them by it. Files are written under a temporary name first;
 * `remove_unfinished_artwork` clears away those left behind.
 */
#include "preferences/artwork.h"
#include "base/digest.h"
#include "images/image.h"
#include <fmt/format.h>

namespace preferences {
namespace {

constexpr std::string_view unfinished = ".artwork-";          // what the names of temporary files begin with
constexpr std::uint64_t largest_file = 20'971'520;
constexpr images::Limits limits{.longest_side = 8192, .decoded_bytes = 134'217'728};

}

Result<std::string> prepare_artwork(const files::Path& picture, ArtworkKind role) {
    const std::string content = TRY(images::read_file(picture, largest_file, "Choose an image smaller than 20 MB."));
    const auto image = images::decode(content, limits);
    if (!image) return fail("Could not decode this image within the 8192px / 128 MB limit.");
    // Logos get a box of 1024 by 512, all other kinds one of 1280 by 720.
    const images::Size box = role == ArtworkKind::logo ? images::Size{1024, 512} : images::Size{1280, 720};
    auto png = images::encode_png(images::scaled(*image, images::fitted(image->size, box)));
    if (!png) return fail("Could not prepare artwork.");
    return std::move(*png);
}

Result<std::string> keep_artwork(const files::Path& folder, std::string_view png) {
    if (files::make_folders(folder)) return fail("Could not create the artwork folder.");
    if (files::is_link(folder)) return fail("Artwork folder cannot be a link.");
    // Equal pictures get equal names, so keeping one twice stores it once.
    const std::string name = sha256_hex(png) + ".png";
    const files::Path path = folder / name;
    if (files::kind_of(path) != files::Kind::missing) {
        // A file of this name must hold these very bytes; one that was cut short or altered is
        // reported, not used.
        if (files::read_whole(path, png.size()) != png) return fail("An existing artwork file could not be verified.");
        return name;
    }
    const files::Path temporary = folder / fmt::format("{}{}.tmp", unfinished, Uuid::random().text());
    if (auto failed = files::place(path, png, temporary))
        return fail(failed == files::Step::create ? "Could not prepare the local artwork file." : "Could not save artwork.");
    return name;
}

void remove_unfinished_artwork(const files::Path& folder) {
    if (files::is_link(folder)) return;
    files::Failure failure;
    // After an error the iterator equals `end`, so a folder that is missing or unreadable just
    // ends the loop.
    for (std::filesystem::directory_iterator entry(folder, failure), end; entry != end; entry.increment(failure))
        if (entry->path().filename().native().starts_with(unfinished)) (void)files::remove(entry->path());
}

std::optional<std::string> read_artwork(const files::Path& folder, const std::string& name) {
    auto content = files::read_whole(folder / name, 8'388'607);
    // Looks at the eight bytes of the PNG signature only; the rest may still fail to decode.
    return content && content->starts_with("\x89PNG\r\n\x1a\n") ? content : std::nullopt;
}

}
