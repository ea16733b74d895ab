/*
 * Orders content files depth first: add places a file's masters before the file itself. One set
 * holds the chain being followed, the other what is done, so a file asked for twice is listed
 * once, and one that leads back to itself is refused.
 */
#include "mod_formats/load_order.h"
#include "base/text.h"

namespace mod_formats {

LoadOrder::LoadOrder(const ContentFiles& files) {
    for (auto& file : files) by_name.emplace(ascii_lower(file.first), &file);   // of two spellings the first counts
}

Result<> LoadOrder::add(std::string_view wanted, std::string_view asked_by) {
    constexpr std::size_t longest_chain = 256;
    const auto found = by_name.find(ascii_lower(wanted));
    if (found == by_name.end())
        return fail("Missing required plugin: " + std::string(wanted), {}, std::string(asked_by));
    // From here on the name is the map's own key, since the sets keep views of it.
    const auto& [name, masters] = *found->second;
    if (placed.contains(name)) return {};
    if (placing.size() == longest_chain) return fail("The content plugin master chain exceeds the 256-level limit.");
    if (!placing.insert(name).second) return fail("The content plugins have a circular dependency.");
    for (auto& master : masters) TRY(add(master, name));
    placing.erase(name);
    placed.insert(name);
    order.push_back(name);
    return {};
}

}
