/*
 * Checks that the Streamline SDK is downloaded, compared with a reviewed length and hash, unpacked
 * and recorded, and that its state can be read afterwards. A local service answers for GitHub, so
 * a test chooses the archive that is served and, separately, the one that the configuration
 * approves. The state tests build a small Windows library by hand to see which exported names are
 * found in it.
 */
#include "enhancer/streamline.h"
#include "base/cursor.h"
#include "enhancer/module.h"
#include "net/client.h"
#include "support/enhanced_game.h"
#include "support/killed.h"
#include "support/local_service.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace enhancer;

namespace {

// The order matters: tests remove or empty members by index, 0 being sl.interposer.dll, 1
// sl.common.dll and 5 nis.license.txt. Each holds its own name as content, so that an installed
// file can be traced to its member.
std::vector<ZipMember> members() {
    std::vector<ZipMember> members;
    for (const char* name : {"sl.interposer.dll", "sl.common.dll", "sl.dlss.dll", "sl.nis.dll",
                             "nvngx_dlss.license.txt", "nis.license.txt", "nvngx_dlss.dll"})
        members.push_back({.name = fmt::format("bin/x64/{}", name), .content = x64_library(name), .deflated = true});
    return members;
}

// The fields are built in this order because the paths and the service need the folder, and the
// client needs the service's endpoints.
struct Publisher {
    TemporaryFolder folder;
    const files::Path sdk = folder / "sdk", configuration = folder / "configuration";
    support::LocalService service{{.folder = folder.path, .hosts = {"github.com"}}};
    net::Client client{service.endpoints()};

    Publisher() { std::filesystem::create_directories(configuration); }
    void publish(const std::string& archive) {
        service.script("GET https://github.com/NVIDIA-RTX/Streamline/releases/download/v2.14.16/"
                       "streamline-sdk-v2.14.16.zip",
                       support::Reply{200, archive});
    }
    // Approves an archive by its length and hash without serving it. Approving other bytes than
    // those published gives a mismatch.
    void review(const std::string& archive) const {
        write_text(configuration / "streamline.json",
                   fmt::format(R"({{"bytes":{},"sha256":"{}"}})", archive.size(), sha256_hex(archive)));
    }
    std::string install() {
        const auto installed = install_streamline_sdk(sdk, client, configuration, {});
        return installed ? "" : installed.error().text;
    }
};

// A library with a table of the names that other programs call.
std::string exporting(const std::vector<std::string>& names) {
    // Ends with the machine type, the two bytes of 0x8664 with the low one first, so the fields
    // below continue the file header from there.
    std::string library = windows_program("\x64\x86");
    append_number<std::uint16_t>(library, 1);                 // section
    library.append(12, '\0');
    append_number<std::uint16_t>(library, 128);               // the optional header's size
    library.append(2, '\0');
    std::string optional;
    append_number<std::uint16_t>(optional, 0x20b);
    // In a 64-bit optional header the data directories begin at byte 112, the export table's
    // first. Its 8 bytes and 8 zeros fill up the announced 128.
    optional.resize(112);
    append_number<std::uint32_t>(optional, 0x1000);           // where the table is, once loaded
    append_number<std::uint32_t>(optional, 40);
    library += optional.append(8, '\0') + std::string(8, '\0');
    // The section's virtual size, address, size in the file and offset in the file. Address 0x1000
    // therefore lies at byte 512, which the resize below reaches.
    for (std::uint32_t number : {0x1000, 0x1000, 0x1000, 512}) append_number<std::uint32_t>(library, number);
    library.resize(512);
    // The export directory takes 40 bytes: 24 unused here, then the number of names, three
    // addresses, the second of them that of the list of names.
    library.append(24, '\0');
    append_number<std::uint32_t>(library, names.size());
    append_number<std::uint32_t>(library, 0x1000);
    append_number<std::uint32_t>(library, 0x1000 + 40);
    library.append(4, '\0');
    // The texts follow the list of 4-byte addresses. For one name the first text is at 0x1000 + 40
    // + 4 = 0x102c, which is byte 556 of the file.
    std::size_t next = 0x1000 + 40 + names.size() * 4;
    for (auto& name : names) append_number<std::uint32_t>(library, next), next += name.size() + 1;
    for (auto& name : names) library += name + '\0';
    return library;
}

}

TEST_CASE("only the archive that somebody reviewed is installed, and counts as long as it is whole") {
    Publisher publisher;
    const std::string archive = make_zip(members());
    publisher.publish(archive);
    // The archive is being served, but nothing in the configuration approves it yet.
    const auto unreviewed = install_streamline_sdk(publisher.sdk, publisher.client, publisher.configuration, {});
    REQUIRE_FALSE(unreviewed);
    CHECK(unreviewed.error() == Error("Could not download NVIDIA Streamline SDK from GitHub Releases. Check your "
                                      "connection and try again."));

    // One byte more changes both length and hash.
    publisher.review(archive + ' ');
    CHECK(publisher.install() == "Streamline SDK archive length or SHA-256 did not match NVIDIA's v2.14.16 release. "
                                 "Nothing was installed.");
    CHECK(content_of(publisher.sdk).empty());
    publisher.review(archive);
    // A partial download left behind must neither stop the next install nor remain after it, as
    // the count of files below shows.
    write_text(publisher.sdk / "streamline-download.zip", "of a launcher that was killed");
    CHECK(publisher.install() == "");
    const auto receipt = read_streamline_receipt(publisher.sdk);
    REQUIRE(receipt);
    CHECK(receipt->files.size() == 7);
    CHECK(content_of(publisher.sdk).size() == 9);             // with the notice and the receipt
    CHECK(text_in(publisher.sdk / "LICENSE-NVIDIA-NIS.txt") == x64_library("nis.license.txt"));

    // The receipt is valid only while the files match it, so one changed library voids it and a
    // new install repairs it.
    write_text(publisher.sdk / "sl.nis.dll", "changed");
    CHECK_FALSE(read_streamline_receipt(publisher.sdk));
    CHECK(publisher.install() == "");
    CHECK(read_streamline_receipt(publisher.sdk));
}

TEST_CASE("an archive that lacks something, or is none, installs nothing") {
    const auto without = [](std::size_t which) {
        auto list = members();
        list.erase(list.begin() + which);
        return make_zip(list);
    };
    auto empty = members();
    empty[1].content.clear();
    const std::pair<std::string, std::string> cases[] = {
        {"no archive", "Streamline archive is not a valid ZIP file."},
        {without(0), "Required file sl.interposer.dll was missing from the verified Streamline archive."},
        {without(5), "Required file LICENSE-NVIDIA-NIS.txt was missing from the verified Streamline archive."},
        {make_zip(empty), "Streamline file sl.common.dll exceeded its size bound."}};
    for (auto& [archive, refusal] : cases) {
        Publisher publisher;
        publisher.publish(archive);
        // The archive is approved as it is, so the refusal comes from its contents and not from
        // the hash.
        publisher.review(archive);
        CHECK(publisher.install() == refusal);
        CHECK(content_of(publisher.sdk).empty());
    }
}

TEST_CASE("the SDK's state tells what is there and what programs can call") {
    EnhancedGame game;
    write_text(game.sdk / "sl.interposer.dll", exporting({"other", "slEvaluateFeature", "slInit"}));
    auto status = streamline_status(game.sdk, true);
    CHECK(status.exported_symbols == std::vector<std::string>{"slEvaluateFeature", "slInit"});
    CHECK(status.staged_plugins == std::vector<std::string>{"sl.common.dll"});
    CHECK((status.interposer_loaded && status.installing && !status.receipt_verified));
    // The last round lacks only the zero that ends the name, and even then the name must not be
    // reported.
    for (std::size_t size = 0; size < exporting({"slInit"}).size(); ++size)      // cut off anywhere
        CHECK(exported_names(exporting({"slInit"}).substr(0, size)).empty());

    status = streamline_status(game.folder / "nowhere", false);
    CHECK_FALSE((status.interposer_present || status.installed_version));
}
