/*
 * Checks how the names of a Morrowind plugin's masters are read from its TES3 header, and that
 * each way in which the header can be malformed has its own message. Well-formed plugins come from
 * make_plugin, while with_header puts arbitrary bytes behind a header whose stated length can
 * differ from the real one.
 */
#include "mod_formats/tes3_plugin.h"
#include "support/plugins.h"
#include <doctest/doctest.h>

using mod_formats::read_plugin_masters;

namespace {

std::string problem(const std::string& plugin) {
    const auto masters = read_plugin_masters(archive::Input(plugin));
    return masters ? "" : masters.error().text;
}

std::string with_header(std::string_view records, std::uint32_t length) {
    // Tag, length and eight zero bytes make the 16 bytes that come before the records.
    std::string plugin = "TES3";
    append_number<std::uint32_t>(plugin, length);
    return plugin + std::string(8, '\0') + std::string(records);
}
std::string with_header(std::string_view records) { return with_header(records, records.size()); }

}

TEST_CASE("a plugin names its masters in its header") {
    CHECK(read_plugin_masters(archive::Input(make_plugin()))->empty());
    // The explicit 15 keeps both zero bytes after the 13 letters; they must not end up in the
    // name. What follows the header is not read as a record.
    const std::string plugin = make_plugin({"Morrowind.esm", std::string("Bloodmoon.esm\0\0", 15)}) + "NPC_ and more";
    CHECK(read_plugin_masters(archive::Input(plugin)) == std::vector<std::string>{"Morrowind.esm", "Bloodmoon.esm"});
    CHECK(problem(make_plugin(std::vector<std::string>(256, "a.esm"))) == "");
}

TEST_CASE("a plugin's header may lie") {
    constexpr std::uint32_t largest = 1'048'576;
    // One record that fills the header to its limit: 8 bytes of tag and length, then 1,048,568
    // bytes, which is 0xffff8, lowest byte first.
    const std::string filler = "XXXX" + std::string("\xf8\xff\x0f\0", 4) + std::string(largest - 8, '\0');
    CHECK(problem(with_header(filler)) == "");
    CHECK(problem(with_header(filler + "a")) == "A plugin header exceeds its budget.");
    CHECK(problem(with_header("", 1)) == "A plugin header is truncated.");
    CHECK(problem("TES3" + std::string(11, '\0')) == "A content plugin is truncated.");
    CHECK(problem("TES4" + std::string(12, '\0')) == "A content plugin is not a Morrowind TES3 plugin.");
    CHECK(problem(with_header("MAST")) == "A plugin record is truncated.");
    // The record claims five bytes, but only four are left.
    CHECK(problem(with_header(std::string("MAST\5\0\0\0aaaa", 12))) == "Invalid plugin record length.");
    CHECK(problem(with_header("MAST\xff\xff\xff\xff")) == "Invalid plugin record length.");
    CHECK(problem(make_plugin({"\xff.esm"})) == "A plugin master name is unsupported.");
    for (auto master : {"", "a\\b.esm", "..", "C:a.esm"})
        CHECK(problem(make_plugin({master})) == "The archive contains an unsafe filename.");
    // A path with a folder passes as a filename but not as a master.
    CHECK(problem(make_plugin({"Data/Morrowind.esm"})) == "A plugin master is invalid.");
    CHECK(problem(make_plugin(std::vector<std::string>(257, "a.esm"))) == "A plugin master is invalid.");
}
