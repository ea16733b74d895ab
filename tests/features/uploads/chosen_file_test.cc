/*
 * Checks how a file chosen for upload is judged, and that what is sent later is the same content.
 * inspect_media_file looks at path, size and first bytes and gives a selection with name, type,
 * digest and perhaps a preview. copy_selected_file then holds the file against that selection, and
 * inspect_zip_package checks and copies a build in one call. Each takes a check that it asks on
 * the way and that can stop it.
 */
#include "uploads/chosen_file.h"
#include "base/base64.h"
#include "base/digest.h"
#include "support/folder.h"
#include "support/pictures.h"
#include "support/zip.h"
#include <doctest/doctest.h>

using namespace uploads;

namespace {

Result<> always() { return {}; }

// For content that fits no known type. wrong_size is for sizes that no type allows, whatever the
// content, and too_large for a known type that is over its own limit.
constexpr const char* unknown = "Choose a PNG, JPEG, WebP, H.264 MP4 or WebVTT file.";
constexpr const char* wrong_size = "Choose an image up to 32 MB, an MP4 up to 128 MB, or captions up to 1 MB.";
constexpr const char* too_large = "This file exceeds the size limit for its media type.";

// The size must be at least the content's length, or the subtraction wraps round and append
// throws.
std::string padded(std::string content, std::size_t size) { return content.append(size - content.size(), ' '); }

}

TEST_CASE("a file is what its first bytes say, whatever its name") {
    TemporaryFolder folder;
    // The number is the size the file is stretched to, and 0 leaves it alone. Captions pass at
    // 1,048,576 bytes and fail one byte later. An image fails one byte past 32 MiB, and one byte
    // past 128 MiB even the start of an MP4 doesn't help. "WEBVTT" must be in capitals and
    // followed by a space or line break here, though a byte order mark may come first.
    const std::tuple<std::string, std::string, std::size_t> files[] = {
        {png(20, 20), "image/png", 0},
        {jpeg(plain_picture(20, 20)), "image/jpeg", 0},
        {webp(plain_picture(20, 20)), "image/webp", 0},
        {padded("....ftypisom", 100), "video/mp4", 0},
        {padded("WEBVTT\n", 16), "text/vtt", 0},
        {padded("\xEF\xBB\xBFWEBVTT ", 16), "text/vtt", 0},
        {padded("WEBVTT\n", 16), "text/vtt", 1'048'576},
        {padded("WEBVTT\n", 16), too_large, 1'048'577},
        {png(20, 20), too_large, 33'554'433},
        {padded("....ftypisom", 100), wrong_size, 134'217'729},
        {padded("WEBVTT-", 16), unknown, 0},
        {padded("webvtt\n", 16), unknown, 0},
        {padded("plain text", 15), wrong_size, 0}};
    for (auto& [content, expected, size] : files) {
        CAPTURE(expected);
        CAPTURE(size);
        write_text(folder / "a.mp4", content);
        if (size) std::filesystem::resize_file(folder / "a.mp4", size);
        const auto selection = inspect_media_file(folder / "a.mp4", 1, always);
        CHECK((selection ? selection->info.mime : selection.error().text) == expected);
        // Stretching adds zero bytes that content lacks, so the digest is compared only for files
        // left at their own size.
        if (selection && !size) CHECK(selection->info.sha256 == sha256_hex(content));
    }
}

TEST_CASE("only files on this computer, and not through links") {
    TemporaryFolder folder;
    std::filesystem::create_directory(folder / "inside");
    write_text(folder / "inside/a.png", png(20, 20));
    // The picture behind the link is an ordinary file. Only the way to it is linked, so each
    // folder on the path matters and not just the last name.
    std::filesystem::create_directory_symlink(folder / "inside", folder / "link");
    // "C:a.png" has a drive but no root, so it is as relative as "a.png". A share is refused in
    // its long form too, whereas the long form of a local path gets through and fails only because
    // nothing is there. A folder falls out by its size.
    const std::pair<files::Path, const char*> paths[] = {
        {"a.png", "Choose a regular file on this computer, not a network location."},
        {"C:a.png", "Choose a regular file on this computer, not a network location."},
        {R"(\\server\share\a.png)", "Choose a local media file."},
        {R"(\\?\UNC\server\share\a.png)", "Choose a local media file."},
        {R"(\\.\a)", "Choose a local media file."},
        {R"(\\?\C:\a.png)", "The selected media is unavailable."},
        {folder / "none.png", "The selected media is unavailable."},
        {folder / "link/a.png", "Choose media outside linked or cloud-placeholder folders."},
        {folder / "inside", wrong_size}};
    for (auto& [path, sentence] : paths) {
        CAPTURE(path.native());
        const auto selection = inspect_media_file(path, 1, always);
        REQUIRE_FALSE(selection);
        CHECK(selection.error() == sentence);
    }
}

TEST_CASE("names lose what pages cannot show, and previews lie on the page's ground") {
    TemporaryFolder folder;
    std::string long_name;
    for (int i = 0; i < 100; ++i) long_name += "é";
    const std::string shown = long_name + "b";
    write_text(folder.path / (long_name + "\x01\\b"), png(100, 50));
    const auto selection = inspect_media_file(folder.path / (long_name + "\x01\\b"), 1, always).value();
    // The control character and the backslash are dropped and the "b" after them stays. The
    // hundred letters "é", 200 bytes in UTF-8, are kept whole.
    CHECK(selection.info.name == shown);

    // Goes all the way round: the picture is written as PNG, inspected, and its preview decoded
    // again from the data address.
    const auto preview = [&](const images::Image& image) {
        write_text(folder / "a", images::encode_png(image).value());
        const std::string address = inspect_media_file(folder / "a", 1, always).value().preview.value();
        const std::string_view start = "data:image/jpeg;base64,";
        REQUIRE(address.starts_with(start));
        return images::decode(from_base64(address.substr(start.size())).value(), {1'000, 1'000'000}).value();
    };
    // White but fully transparent, so a preview that merely dropped the transparency would come
    // out white. 100 × 50 is enlarged 3.2 times to 320 × 160, and the colours may be off by 2
    // because JPEG is lossy.
    const auto clear = preview(plain_picture(100, 50, {255, 255, 255, 0}));
    CHECK(clear.size == images::Size{320, 160});
    for (int colour = 0; colour < 3; ++colour) CHECK(std::abs(clear.pixels[colour] - std::array{16, 23, 25}[colour]) <= 2);

    // A picture 8,193 pixels wide gets no preview but can still be selected.
    write_text(folder / "a", png(8'193, 10));
    CHECK_FALSE(inspect_media_file(folder / "a", 1, always).value().preview);
}

TEST_CASE("what is sent is what was chosen") {
    TemporaryFolder folder;
    const std::string content = padded("....ftypisom", 100'000);
    // One byte more, one byte less, and the same length with another first byte. In the last case
    // the size tells nothing, so the content has to be compared.
    const std::pair<std::string, const char*> later[] = {
        {content + "x", "The selected file changed size. Reselect the original file."},
        {content.substr(1), "The selected file is incomplete or changed. Reselect the original file."},
        {"x" + content.substr(1), "The selected file changed. Choose the original file again before uploading."}};
    for (auto& [changed, sentence] : later) {
        // Each round must begin with the original again, since the round before left its changed
        // text in the file.
        write_text(folder / "a", content);
        const auto selection = inspect_media_file(folder / "a", 1, always).value();
        // Taken while the file was still as chosen, so it must keep its size after the file is
        // rewritten.
        const auto copy = copy_selected_file(selection, folder.path, always).value();
        write_text(folder / "a", changed);
        CHECK(copy.size() == content.size());
        CHECK(copy_selected_file(selection, folder.path, always).error() == sentence);
    }
    int asked = 0;
    // Here the check's own error reaches the caller unchanged.
    const auto stopped = inspect_media_file(folder / "a", 1, [&]() -> Result<> {
        if (++asked == 3) return fail("enough");
        return {};
    });
    CHECK(stopped.error() == "enough");
}

TEST_CASE("a build is a ZIP file, of which the launcher keeps its own copy") {
    TemporaryFolder folder;
    const std::string zip = make_zip({{"game.exe", "MZ"}});
    write_text(folder / "build.zip", zip);
    const auto package = inspect_zip_package(folder / "build.zip", folder.path, always).value();
    CHECK(package.info == FileInfo{"build.zip", "zip", "application/zip", zip.size(), sha256_hex(zip)});
    // With the original gone, the bytes read below can only come from the launcher's copy.
    std::filesystem::remove(folder / "build.zip");
    std::string kept(zip.size(), '\0');
    CHECK(package.copy.read_at(0, std::as_writable_bytes(std::span(kept))) == zip.size());
    CHECK(kept == zip);

    // An archive without files is a proper ZIP but no build. The second is cut to 21 bytes, one
    // less than the 22 of the record that ends a ZIP.
    for (auto& content : {make_zip({}), zip.substr(0, 21), std::string(100, 'x')}) {
        write_text(folder / "build.zip", content);
        CHECK(inspect_zip_package(folder / "build.zip", folder.path, always).error() ==
              "Choose a ZIP-format package up to 128 MiB.");
    }
}
