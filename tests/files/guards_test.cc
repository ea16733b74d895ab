/*
 * Tests the guards that names, folders, programs and launch arguments pass before they are used.
 * Most cases are tables of inputs with the expected answer, compared as text: `text_of` turns a
 * result into either its value or its refusal, so one check covers both. The cases for links and
 * programs work on real files, because their answers depend on the disk. Limits are tried on both
 * sides, with the last value that passes and the first that does not.
 */
#include "base/clock.h"
#include "base/digest.h"
#include "files/guards.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using namespace files;

namespace {

// A result without a value gives an empty text, and a program gives its digest.
template <class T> std::string text_of(const Result<T>& result) {
    if (!result) return result.error().text;
    if constexpr (std::is_void_v<T>) return "";
    else if constexpr (std::same_as<T, Executable>) return result->sha256;
    else return std::string(*result);
}

// A file with the two headers that are looked at, the second one at `offset`.
std::string executable(std::uint32_t offset, std::string_view signature = {"PE\0\0", 4}) {
    std::string file(std::max<std::size_t>(64, offset), '\0');
    file[0] = 'M', file[1] = 'Z';
    // Stores the offset in bytes 60 to 63, the lowest byte first: 1,048,576 is 0x100000 and
    // becomes 00 00 10 00.
    for (int i = 0; i < 4; ++i) file[60 + i] = char(offset >> 8 * i);
    // Replacing at the end makes the file longer: with offset 64 it grows from 64 to 68 bytes.
    return file.replace(offset, signature.size(), signature);
}

}

TEST_CASE("the names of archive members become safe relative paths or are refused") {
    // A null `path` means that the name is expected back as it was.
    struct Case { std::string name; const char* path; };
    // Backslashes become slashes and slashes at the end are dropped. COM10 and `nullify.txt`
    // merely begin like device names. 480 bytes are the most that is accepted.
    for (auto& [name, path] : {
             Case{"a\\b/c.txt", "a/b/c.txt"}, {"dir/", "dir"}, {"dir//", "dir"}, {".hidden", ".hidden"}, {"é", "é"},
             {"com", "com"}, {"COM10", "COM10"}, {"nullify.txt", "nullify.txt"}, {".Quellspire-a", ".Quellspire-a"},
             {std::string(480, 'a'), nullptr}, {"a b/c d", "a b/c d"}}) {
        INFO(name);
        CHECK(text_of(archive_entry_path(name)) == (path ? path : name));
    }
    for (std::string name : {"", "/", "/a", "\\a", "\\\\server\\share", "a//b", "./a", "a/.", "a/../b", "..", "C:a",
                             "file.txt:stream", "readme.", "a /b", "a?", "a|b", "nul", "nul.txt", "Aux.tar.gz",
                             "CONOUT$.log", "com0", "com9.dll", "lpt³", "x/CON", ".quellspire-setup.log",
                             "a/.quellspire-", "a\tb", "a\u0085", "a\x7f", "a\xff"}) {
        INFO(name);
        CHECK(text_of(archive_entry_path(name)) == "Archive contains an unsafe Windows path.");
    }
    CHECK_FALSE(archive_entry_path(std::string(481, 'a')));
    // The length is given so that the zero byte is part of the name and does not end it.
    CHECK_FALSE(archive_entry_path(std::string_view("a\0b", 3)));
}

TEST_CASE("the names in mods' archives are taken as they are or refused") {
    // This check answers the name unchanged, even with slashes at its end. It also differs from
    // the one above in what it takes: `CONOUT$.txt`, `COM².dat` and `.quellspire-a` pass here.
    for (std::string name : {"mod.json", "textures/", "a b/É.txt", "a//", "CONSOLE.txt", "COM10", "nul-free.txt", "a/.b",
                             "CONOUT$.txt", "COM².dat", ".quellspire-a"})
        CHECK(text_of(check_archive_name(name)) == name);
    CHECK(check_archive_name(std::string(240, 'a')));
    // A backslash is refused instead of being turned into a slash, and the limit is 240 bytes, not
    // 480.
    for (std::string name : {"", "/", "/a", "a\\b", "a//b", "./a", "a/.", "a/..", "../a", "C:a", "a.", "a /b", "a?",
                             "aux.txt", "Con", "LPT9.log", "COM0", "x/nul", "a\tb", "a\u0085", "a\x7f"}) {
        INFO(name);
        CHECK(text_of(check_archive_name(name)) == "The archive contains an unsafe filename.");
    }
    CHECK_FALSE(check_archive_name(std::string(241, 'a')));
}

TEST_CASE("no folder between the base and an archive member may be a link") {
    TemporaryFolder folder;
    std::filesystem::create_directories(folder / "real/sub");
    std::filesystem::create_directory_symlink("real", folder / "link");
    std::filesystem::create_directory_symlink("sub", folder / "real/inner");
    const std::string refusal = "A linked directory cannot be used for installation.";
    // Folders that do not exist yet are fine, since there is no link in them to follow.
    CHECK(text_of(join_archive_entry(folder / "real", "sub/new/file")) == (folder / "real/sub/new/file").native());
    // `inner` leads to a folder within the same base and is refused nevertheless: being a link is
    // enough.
    CHECK(text_of(join_archive_entry(folder / "real", "inner/file")) == refusal);
    // The last part is not examined, so a caller that opens the answer has to deal with a link
    // there itself.
    CHECK(text_of(join_archive_entry(folder / "real", "inner")) == (folder / "real/inner").native());
    CHECK(text_of(join_archive_entry(folder / "link", "new/file")) == refusal);
    // The base counts as well, and a slash behind it does not hide that it is a link.
    CHECK(text_of(join_archive_entry(folder / "link/", "file")) == refusal);
    CHECK(text_of(join_archive_entry(folder.path, "../x")) == "Archive contains an unsafe Windows path.");
}

TEST_CASE("a library folder is absolute, without parent steps and links") {
    TemporaryFolder folder;
    std::filesystem::create_directory(folder / "real");
    std::filesystem::create_directory_symlink("real", folder / "link");
    const std::string ordinary = "Tolvu library folders must be ordinary local folders without links.";
    const std::string drive = "Choose a local Windows drive for this library folder.";
    // A folder may be chosen before it exists; the parts that do exist are what is examined.
    CHECK(text_of(check_library_folder(folder / "real/not/yet")) == "");
    CHECK(text_of(check_library_folder(folder / "link")) == ordinary);
    CHECK(text_of(check_library_folder(folder / "link/")) == ordinary);
    CHECK(text_of(check_library_folder(folder / "link/not/yet")) == ordinary);
    // The path leads back to the same folder, but a parent step is refused without working out
    // where it ends.
    CHECK(text_of(check_library_folder(folder / "real/../real")) == ordinary);
    // A relative path and a network share both get the message about the drive.
    CHECK(text_of(check_library_folder("Games")) == drive);
    CHECK(text_of(check_library_folder("\\\\server\\share")) == drive);
}

TEST_CASE("folders with drive letters are compared without the case of ASCII letters") {
    // The prefix `\\?\` is left out of the comparison.
    CHECK(same_folder(R"(\\?\C:\Users\A\games)", R"(c:\users\a\GAMES)"));
    // A separator at the end does make a difference, so callers have to pass both paths in the
    // same form.
    CHECK_FALSE(same_folder(R"(C:\Users\A\games)", R"(C:\Users\A\games\)"));
    CHECK_FALSE(same_folder(R"(C:\É)", R"(C:\é)"));
    CHECK(same_folder("/home/a", "/home/a"));
    // Without a drive letter, the case of letters counts.
    CHECK_FALSE(same_folder("/home/a", "/home/A"));
}

TEST_CASE("a chosen folder is answered in its canonical form") {
    TemporaryFolder folder;
    std::filesystem::create_directory(folder / "real");
    std::filesystem::create_directory_symlink("real", folder / "link");
    write_text(folder / "file", "");
    // `link` leads to `real`, the parent step goes back up, and the second `link` leads to `real`
    // again, which is the answer.
    CHECK(text_of(validate_local_folder(folder / "link/../link")) == (folder / "real").native());
    CHECK(text_of(validate_local_folder(folder / "file")) == "Choose a folder.");
    CHECK(text_of(validate_local_folder(folder / "none")) == "The selected folder is unavailable.");
}

TEST_CASE("an executable is known by its name, size and two headers") {
    TemporaryFolder folder;
    struct Case { const char* name; std::string content; const char* answer; };
    // Here both headers start at byte 0. Writing "MZ" there keeps the first one intact, so the
    // refusal comes from the second.
    std::string on_itself = executable(0, "MZ");
    // A null answer stands for the file's own digest. `.exe` alone has no name before the
    // extension. 63 bytes are one too few for the first header. With offset 62 in a file of 64
    // bytes, two bytes of the signature would lie beyond the end. The second header may start at
    // 1,048,576 but not one byte later.
    for (auto& [name, content, answer] : {
             Case{"game.exe.bak", executable(64), "Choose a Windows .exe file."},
             {".exe", executable(64), "Choose a Windows .exe file."},
             {"short.exe", executable(64).substr(0, 63), "This is not a Windows executable."},
             {"text.exe", std::string(100, 'M'), "This is not a Windows executable."},
             {"itself.exe", on_itself, "This is not a Windows PE executable."},
             {"beyond.exe", executable(62).substr(0, 64), "Invalid executable header."},
             {"last.exe", executable(1'048'576), nullptr},
             {"late.exe", executable(1'048'577), "Invalid executable header."},
             {"GAME.EXE", executable(64), nullptr}}) {
        INFO(name);
        write_text(folder / name, content);
        CHECK(text_of(validate_windows_executable(folder / name)) ==
              (answer ? answer : text_of(sha256_file(folder / name))));
    }
    std::filesystem::create_directory(folder / "folder.exe");
    CHECK(text_of(validate_windows_executable(folder / "folder.exe")) ==
          "Choose a regular executable smaller than 1 GB.");
    // The headers are still right, so the size alone decides, and exactly 1,073,741,824 bytes are
    // already too many.
    std::filesystem::resize_file(folder / "GAME.EXE", 1'073'741'824);
    CHECK(text_of(validate_windows_executable(folder / "GAME.EXE")) ==
          "Choose a regular executable smaller than 1 GB.");
    CHECK(text_of(validate_windows_executable(folder / "none.exe")) == "The executable cannot be found.");
}

TEST_CASE("a program is read once, until it changes") {
    TemporaryFolder folder;
    const auto program = folder / "game.exe";
    // Linux counts the bytes this process has read in the first line of that file, after "rchar:
    // ". The difference shows whether the validation read the program or remembered its digest.
    const auto bytes_read = [&] {
        const auto so_far = [] { return std::stoull(text_in("/proc/self/io").substr(std::string("rchar: ").size())); };
        const auto before = so_far();
        CHECK(text_of(validate_windows_executable(program)) == text_of(sha256_file(program)));
        return so_far() - before;
    };
    constexpr std::size_t size = 1'000'000;                   // `sha256_file` itself reads it too
    write_text(program, executable(64) + std::string(size, 'a'));
    const ClocksAhead later(std::chrono::seconds(1));
    // The first time both functions read the file, over 2,000,000 bytes in all. The second time
    // `sha256_file` alone does, so the count stays near 1,000,000.
    CHECK(bytes_read() > 2 * size);
    CHECK(bytes_read() < 1.5 * size);
    const auto time = std::filesystem::last_write_time(program);
    write_text(program, executable(64) + std::string(size, 'b'));
    // The new content has the old size and now the old time too, so the change must be noticed by
    // something other than these two.
    std::filesystem::last_write_time(program, time);
    CHECK(bytes_read() > 2 * size);
}

TEST_CASE("digests are of the whole file") {
    TemporaryFolder folder;
    write_text(folder / "empty", "");
    write_text(folder / "long", std::string(200'000, 'a'));
    // The well-known SHA-256 of no bytes at all.
    CHECK(text_of(sha256_file(folder / "empty")) == "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    CHECK(text_of(sha256_file(folder / "long")) == sha256_hex(std::string(200'000, 'a')));
    CHECK(text_of(sha256_file(folder.path)) == "The file cannot be read.");
}

TEST_CASE("launch arguments are split as a shell does") {
    struct Case { std::string text; std::vector<std::string> words; };
    // Quoted and plain parts that touch form one word, and empty quotes give an empty word. `#`
    // starts a comment at the start of a word, so the quotation mark in that comment opens nothing
    // and `d#e` stays whole. Inside double quotes a backslash is dropped before `$`, a backtick, a
    // quotation mark or another backslash, but `\n` keeps it; outside quotes it becomes `n`. A
    // backslash before a line break vanishes together with the break.
    for (auto& [text, words] : std::vector<Case>{
             {R"(a "b c" 'd e')", {"a", "b c", "d e"}},
             {R"(a"b"'c'd)", {"abcd"}},
             {R"('' "")", {"", ""}},
             {"  \t\n", {}},
             {"a # b 'c\nd#e", {"a", "d#e"}},
             {R"("\$\`\"\\\n" '\n' \n\ )", {R"($`"\\n)", R"(\n)", "n "}},
             {"a\\\nb \"c\\\nd\" \\\n e", {"ab", "cd", "e"}}}) {
        INFO(text);
        auto split = parse_launch_arguments(text);
        REQUIRE(split);
        CHECK(*split == words);
    }
    const std::string open = "Close the quotation marks in your launch arguments.",
                      many = "Use at most 32 launch arguments.",
                      odd = "Launch arguments are too long or contain invalid characters.";
    std::string words;
    // Exactly 32 words. The blank at the end does not begin another, so adding "a" makes 33.
    for (int i = 0; i < 32; ++i) words += "a ";
    CHECK(parse_launch_arguments(words));
    // A backslash with nothing after it counts as unclosed, like a quotation mark. A single word
    // of 1,025 letters gets the message about the number of arguments. 4,097 blanks hold no word
    // at all, so there the length of the whole text is what is refused.
    for (auto& [text, refusal] :
         std::initializer_list<std::pair<std::string, std::string>>{{"\"", open},
                                                                    {"a 'b", open},
                                                                    {"a\\", open},
                                                                    {words + "a", many},
                                                                    {std::string(1025, 'a'), many},
                                                                    {std::string(4097, ' '), odd},
                                                                    {std::string("a\0", 2), odd}})
        CHECK(parse_launch_arguments(text).error().text == refusal);
}

TEST_CASE("a path below a folder that moved is found in its new place") {
    // None of the paths below lies in `/games/old/deep`, so `/never` must not turn up in an
    // answer.
    const RelocatedRoots roots = {{"/games/old", "/disk/new"}, {"/games/old/deep", "/never"}};
    struct Case { const char* path; const char* moved; };
    // Whole parts of a path are compared, not its first letters, so `/games/older` is not below
    // `/games/old`. A path with a parent step, a relative one and the parent folder itself come
    // back unchanged.
    for (auto& [path, moved] : {Case{"/games/old/a/b.exe", "/disk/new/a/b.exe"},
                                {"/games/old", "/disk/new"},
                                {"/games/older/a", "/games/older/a"},
                                {"/games/old/../a", "/games/old/../a"},
                                {"games/old/a", "games/old/a"},
                                {"/games", "/games"}})
        CHECK(rebase_relocated_path(roots, path) == moved);
}
