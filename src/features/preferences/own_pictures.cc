/*
 * Answers a page's request for one of the player's pictures. The address is split into game and
 * role, the record is copied out of the store, and the picture it names is read from the covers
 * folder once the store's read is over. Whatever is missing on the way ends in status 404.
 */
#include "preferences/own_pictures.h"
#include "base/text.h"
#include "images/image.h"
#include "preferences/artwork.h"
#include "preferences/games.h"
#include <algorithm>

namespace preferences {
namespace {

std::optional<std::string> find_picture(Store& store, std::string_view game, std::string_view role) {
    const bool is_cover = role == "cover";
    const auto kind = std::ranges::find(json::names<ArtworkKind>, is_cover ? "card" : role, &json::Spelling::text);
    if (kind == std::end(json::names<ArtworkKind>)) return {};
    auto found = store.read([&](const Core& core) {
        return std::pair(core.data_folder / "covers", game_preferences(core.preferences->document(), game));
    });
    if (!found) return {};
    auto& [folder, record] = *found;
    // The position in the list of names serves as the enum's value, so both must keep the same
    // order. picture() may add an artwork, which here touches just the copy.
    const auto& name = picture(record, ArtworkKind(kind - json::names<ArtworkKind>));
    if (!name || files::is_link(folder)) return {};
    return is_cover ? read_cover(folder, *name) : read_artwork(folder, *name);
}

}

shell::MediaAnswer show_picture(Store& store, std::string_view address) {
    const auto words = split(address.substr(0, address.find('?')), '/');        // "", "pictures", game, role
    auto content = words.size() == 4 ? find_picture(store, words[2], words[3]) : std::nullopt;
    if (!content) return {.status = 404};
    const bool is_jpeg = images::recognise(*content) == images::Format::jpeg;
    return {.headers = {{"content-type", is_jpeg ? "image/jpeg" : "image/png"}}, .body = std::move(*content)};
}

}
