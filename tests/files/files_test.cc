/*
 * Tries the basic file operations on real files in a temporary folder, with most attention to what
 * they must leave alone: links, files already there and the contents behind a link. Refusals are
 * followed by a look at the disk, since an error alone would not show that nothing was harmed. The
 * copy also reports its progress to a callback, which can stop it.
 */
#include "files/files.h"
#include "base/digest.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <sys/stat.h>

using namespace files;

TEST_CASE("only regular files are opened, and links only on request") {
    TemporaryFolder folder;
    write_text(folder / "file", "content");
    // The target is relative to the link's own folder, not to the working directory.
    std::filesystem::create_symlink("file", folder / "link");
    ::mkfifo((folder / "pipe").c_str(), 0600);
    CHECK(open(folder / "file"));
    CHECK_FALSE(open(folder / "link"));
    CHECK(open_following(folder / "link"));
    // A plain open of a pipe for reading waits until somebody writes to it, so a refusal also
    // keeps the caller from hanging.
    CHECK_FALSE(open_following(folder / "pipe"));
    CHECK_FALSE(open(folder.path));
    // The limit is inclusive: the content has 7 bytes, so 7 is enough and 6 is not.
    CHECK(read_whole(folder / "file", 7) == "content");
    CHECK_FALSE(read_whole(folder / "file", 6));
    // Creating through the link would empty the file it leads to; the last check shows that the
    // content survived both attempts.
    CHECK_FALSE(create(folder / "link", false));
    CHECK_FALSE(create(folder / "file", true));
    CHECK(text_in(folder / "file") == "content");
}

TEST_CASE("a name is told apart from what it points to") {
    TemporaryFolder folder;
    std::filesystem::create_directory(folder / "folder");
    std::filesystem::create_directory_symlink("folder", folder / "link");
    std::filesystem::create_symlink("nowhere", folder / "dangling");
    write_text(folder / "file", "");
    CHECK(kind_of(folder / "folder/") == Kind::folder);
    CHECK(kind_of(folder / "link") == Kind::link);
    // With a slash at the end the system would follow the link, so the slash must not change the
    // answer.
    CHECK(kind_of(folder / "link/") == Kind::link);
    CHECK(kind_of(folder / "dangling") == Kind::link);
    CHECK(kind_of(folder / "none") == Kind::missing);
    // A path that leads through a regular file counts as missing too, not as an error.
    CHECK(kind_of(folder / "file/below") == Kind::missing);

    write_text(folder / "folder/kept", "kept");
    // If the slash made this follow the link, the real folder's contents would be deleted.
    CHECK_FALSE(remove_tree(folder / "link/"));
    CHECK(text_in(folder / "folder/kept") == "kept");
}

TEST_CASE("a rename without replacing leaves what stands at the target") {
    TemporaryFolder folder;
    write_text(folder / "a", "a");
    write_text(folder / "b", "b");
    CHECK(rename_without_replace(folder / "a", folder / "b") == std::errc::file_exists);
    CHECK(text_in(folder / "b") == "b");
    // The result is an error code, so false means that the rename worked.
    CHECK_FALSE(rename_without_replace(folder / "a", folder / "c"));
    CHECK(text_in(folder / "c") == "a");
}

TEST_CASE("free space is asked for only when it is known to lack") {
    TemporaryFolder folder;
    CHECK(ensure_free_space(folder.path, 0, "the game backup"));
    // The space of a folder that does not exist is unknown, and the unknown is let through, even
    // for the largest number.
    CHECK(ensure_free_space(folder / "none", UINT64_MAX, "the game backup"));
    auto refused = ensure_free_space(folder.path, UINT64_MAX, "the game backup");
    REQUIRE_FALSE(refused);
    CHECK(refused.error().code == "disk_full");
    // The largest number of bytes is about 17,592,186,044,416 MiB. Comparing the first digits
    // leaves the others open.
    CHECK(refused.error().text.starts_with("Free up at least 1759"));
    CHECK(refused.error().text.ends_with(" MiB on the drive for the game backup and try again."));
    // Asking for exactly what is free is refused, as the drive would be full afterwards.
    CHECK_FALSE(ensure_free_space(folder.path, *disk_space(folder.path).free, "what would leave nothing"));
}

TEST_CASE("a copy keeps the file's time and permissions, and stops when it is told so") {
    TemporaryFolder folder;
    const std::string content(5'000'000, 'a');
    write_text(folder / "save", content);
    const auto written = std::chrono::file_clock::from_sys(std::chrono::sys_time(std::chrono::seconds(1'000'000'000)));
    std::filesystem::last_write_time(folder / "save", written);
    std::filesystem::permissions(folder / "save", std::filesystem::perms(0700));
    std::uint64_t told = 0;
    // The callback gets the bytes added since its last call, so it sums them in `told`. `most` is
    // copied into the inner function, which outlives this call.
    const auto refuse_at = [&](std::uint64_t most) {
        return [&told, most](std::uint64_t more) -> Result<> {
            if ((told += more) > most) return fail("Enough.");
            return {};
        };
    };
    Sha256 digest;
    CHECK(files::copy(folder / "save", folder / "copy", refuse_at(content.size()), &digest) == content.size());
    // Each byte was reported once, with nothing left out at the end.
    CHECK(told == content.size());
    CHECK(hex(digest.finish()) == sha256_hex(content));
    CHECK(text_in(folder / "copy") == content);
    CHECK(std::filesystem::last_write_time(folder / "copy") == written);
    CHECK(std::filesystem::status(folder / "copy").permissions() == std::filesystem::perms(0700));

    // The sum is shared by the callbacks. Left at 5,000,000, it would stop the next copy at its
    // first report instead of partway.
    told = 0;
    const auto stopped = files::copy(folder / "save", folder / "half", refuse_at(3'000'000));
    REQUIRE_FALSE(stopped);
    // The callback's own error comes through unchanged, whatever words are given for the copy's
    // errors. The half-written target is removed.
    CHECK(stopped.error().worded({"source", "target", "reading", "writing"}) == Error("Enough."));
    CHECK_FALSE(std::filesystem::exists(folder / "half"));
    CHECK(files::copy(folder / "none", folder / "x").error().worded({"source", "target"}) == Error("source"));
    // An existing target is an error and is not overwritten.
    CHECK(files::copy(folder / "save", folder / "copy").error().worded({"source", "target"}) == Error("target"));
}
