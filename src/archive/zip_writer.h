#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace archive {

// Writes a ZIP archive whose members are stored as they are. Their sizes are known beforehand, so each has its place at
// once, and several threads may fill them. Without a time of its own a member bears one fixed date, so that the same
// content gives the same archive.
class ZipWriter {
public:
    // Puts bytes at a place of the archive. False when they cannot be written.
    using Output = std::function<bool(std::uint64_t offset, std::string_view bytes)>;
    enum class Sizes : bool { plain, large };                 // members beyond 4 GiB need `large`
    ZipWriter(Output output, Sizes sizes) : output(std::move(output)), sizes(sizes) {}

    struct Member {
        std::string name;                                     // UTF-8, "/" between folders
        std::uint64_t size = 0;
        std::optional<std::int64_t> modified;                 // Unix seconds
        std::uint64_t begin = 0, data = 0;                    // the content's place
        std::uint32_t crc = 0;                                // of the content
    };
    // Room for a member. Whoever fills it sets `crc`; the member stays where it is.
    Member& add(std::string name, std::uint64_t size, std::optional<std::int64_t> modified = {});
    bool fill(const Member& member, std::uint64_t offset, std::span<const std::byte> piece) const;
    bool add(std::string name, std::string_view content);     // a whole one
    bool finish();                                            // once all members have their content

private:
    std::string head(const Member& member, bool in_directory) const;
    bool append(std::string_view bytes);

    Output output;
    const Sizes sizes;
    std::deque<Member> members;
    std::uint64_t position = 0;                               // where the next member begins
};

}
