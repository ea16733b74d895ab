#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace archive {

// Writes a ZIP archive whose members are stored as they are and bear one fixed date, so that the same content gives the
// same archive.
class ZipWriter {
public:
    // Puts bytes at a place of the archive: behind what it has, or over the head of a member that is complete.
    using Output = std::function<bool(std::uint64_t offset, std::string_view bytes)>;
    enum class Sizes : bool { plain, large };                 // members beyond 4 GiB need `large`
    ZipWriter(Output output, Sizes sizes) : output(std::move(output)), sizes(sizes) {}

    // Each answers false once the output refused something.
    bool begin(std::string_view name);                        // UTF-8, "/" between folders
    bool write(std::string_view bytes);                       // of the member that was begun last
    bool finish();

private:
    struct Member { std::string name; std::uint64_t begin = 0, size = 0; std::uint32_t crc = 0; };
    std::string head(bool in_directory) const;                // of the last member
    bool end_member();
    bool append(std::string_view bytes);

    Output output;
    const Sizes sizes;
    Member member;
    std::uint64_t position = 0, count = 0;
    std::string directory;
    bool good = true;
};

}
