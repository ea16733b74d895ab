/*
 * Feeds a PackageStream as a network would and compares the file and the digest with what was
 * sent. The order of calls is open, then room and received in turn, then digest and at last
 * flushed. Opening at "start" drops what the file held, and at "end" keeps it and counts it in the
 * digest. The later cases let writing or flushing fail through files::interfere, which stays in
 * force until it is replaced.
 */
#include "downloads/package_stream.h"
#include "base/digest.h"
#include "support/folder.h"
#include <algorithm>
#include <doctest/doctest.h>

using downloads::PackageStream;
using enum PackageStream::From;

namespace {

// Receives the text in portions, as a network would bring it.
void receive(PackageStream& package, std::string_view text, std::size_t portion = 100'001) {
    // An empty room means that the stream takes no more, as after a failed write, so the rest of
    // the text is dropped without an error here. The caller learns of it from digest().
    for (std::span<std::byte> room; !text.empty() && !(room = package.room()).empty();) {
        // With room enough, 250,000 bytes arrive as 100,001, 100,001 and 49,998.
        auto count = std::min({room.size(), text.size(), portion});
        std::ranges::copy(bytes_of(text.substr(0, count)), room.begin());
        package.received(count);
        text.remove_prefix(count);
    }
}

}

TEST_CASE("a package is written and hashed, in one go or after an interruption") {
    TemporaryFolder folder;
    std::string text(10'000'000, '\0');
    // The bytes vary with their place, so a portion that is lost or written at the wrong place
    // changes the digest.
    for (std::size_t i = 0; i < text.size(); ++i) text[i] = char(i * i >> 7);
    const std::string_view all = text;
    // Cut after nothing, after one byte, in between, and after everything, where the second stream
    // receives nothing at all.
    for (std::size_t first : {0ul, 1ul, 262'144ul, 5'000'000ul, text.size()}) {
        write_text(folder / "package", "left over");
        {
            // Closed without digest() or flushed(), like a download that was interrupted. What was
            // received must be in the file all the same, and "left over" gone.
            auto package = PackageStream::open(folder / "package", start);
            receive(*package, all.substr(0, first));
        }
        CHECK(text_in(folder / "package").size() == first);
        auto package = PackageStream::open(folder / "package", end);
        receive(*package, all.substr(first));
        // The second stream saw only the rest, so it must have read the first part back from the
        // file.
        CHECK(package->digest() == sha256_hex(text));
        CHECK(package->flushed());
        CHECK(text_in(folder / "package") == text);
    }
}

TEST_CASE("whoever resumes a large package can think better of it") {
    TemporaryFolder folder;
    write_text(folder / "package", std::string(10'000'000, 'x'));
    std::uint64_t read = 0;
    // Called with the number of bytes read since the last call. The limit on "read" below shows
    // that the first refusal ends the reading, long before the 10,000,000 are through.
    const auto stopped = [&](std::uint64_t more) -> Result<> {
        if ((read += more) > 1'000'000) return fail("Paused.");
        return {};
    };
    CHECK(PackageStream::open(folder / "package", end, stopped).error().text == "Paused.");
    CHECK(read < 2'000'000);
    CHECK(text_in(folder / "package").size() == 10'000'000);
}

TEST_CASE("a full disk ends the receiving") {
    TemporaryFolder folder;
    CHECK(PackageStream::open(folder / "missing/package", start).error().text == "Could not write the download cache.");
    auto fail_at = [](files::Step wanted) {
        files::interfere([=](auto step, auto&) {
            return step == wanted ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
        });
    };
    auto package = PackageStream::open(folder / "package", start);
    fail_at(files::Step::write);
    receive(*package, std::string(8'000'000, 'x'));
    CHECK(package->digest().error().text == "Could not write the download. Check free disk space.");
    package = PackageStream::open(folder / "package", start);
    // This failure does not touch the digest, which is still right for an empty package. Only
    // flushed() reports it.
    fail_at(files::Step::flush);
    CHECK(package->digest() == sha256_hex(""));
    CHECK(package->flushed().error().text == "Could not save the download.");
    files::interfere({});
}

TEST_CASE("a full disk gets back what did not fit, and an earlier try's bytes stay") {
    TemporaryFolder folder;
    write_text(folder / "package", "earlier");
    {
        auto package = PackageStream::open(folder / "package", end);
        // The first two writes succeed and later ones fail. The counter is shared, because the
        // callback may be copied and an atomic may not.
        files::interfere([written = std::make_shared<std::atomic<int>>()](auto step, auto&) {
            const bool is_full = step == files::Step::write && ++*written > 2;
            return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
        });
        receive(*package, std::string(2'000'000, 'x'));
        CHECK_FALSE(package->digest());
    }
    files::interfere({});
    // Looked at only after the stream is closed. The bytes of the two good writes are gone again,
    // but not the 7 that were there before.
    CHECK(text_in(folder / "package") == "earlier");
}
