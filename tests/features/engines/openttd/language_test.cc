/*
 * Checks which language packs the launcher offers for OpenTTD, how it saves the choice, and which
 * settings file it takes for the one the game reads. The fixture holds a library entry, an
 * installed package and a documents folder. Reading gives the languages, the current one and a
 * revision, and a change must pass that revision back. The last case varies the launch arguments
 * and the working directory, and finds the file in use by planting a mark in it.
 */
#include "engines/openttd/language.h"
#include "support/openttd.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace engines::openttd;

namespace {

std::string pack(std::string name, std::string local_name) {
    // Both names fill 32 bytes, padded with zeros. With the 8 bytes in front and the 100 behind, a
    // pack has 172 bytes whatever its names are.
    name.resize(32), local_name.resize(32);
    return "LANG" + std::string(4, '\1') + name + local_name + std::string(100, '\0');
}

// OpenTTD is installed, and the player has documents.
struct Game : Profile {
    const files::Path root = folder / "games/openttd/release-1", documents = folder / "Documents";
    library::Entry entry{.game_id = "openttd", .now = {.executable = root / "openttd.exe", .sha256 = "1"}};
    Documents known{documents, {}};

    Game() {
        // Of the four packs, only the German and the English one are offered below. broken.lng
        // ends after its first four bytes, and old-norse.lng is left out too.
        entry.now.managed = {install_openttd(root, {{"lang/german.lng", pack("German", "Deutsch")},
                                                {"lang/english.lng", pack("English (UK)", "English (UK)")},
                                                {"lang/old-norse.lng", pack("Old Norse", "Norrœnt")},
                                                {"lang/broken.lng", "LANG"},
                                                {"package.cfg", "[misc]\n"}}), {}};
        // Only the documents folder is made. The first change of language has to create the
        // OpenTTD folder in it.
        std::filesystem::create_directories(documents);
    }
    // Whether that is the settings file that the game reads.
    bool reads(const files::Path& file) {
        // Writes a language that no pack has and looks whether it comes back as the current one.
        // The old text is restored afterwards, and a file that was missing or empty is removed.
        // New folders stay, which the case with the working directory relies on.
        std::filesystem::create_directories(file.parent_path());
        const auto before = std::filesystem::exists(file) ? text_in(file) : "";
        write_text(file, "[misc]\nlanguage = mark.lng\n");
        const auto found = read_languages(entry, known);
        before.empty() ? void(std::filesystem::remove(file)) : write_text(file, before);
        return found && found->current == "mark.lng";
    }
    std::string refusal() {
        const auto found = read_languages(entry, known);
        return found ? "" : found.error().text;
    }
};

}

TEST_CASE("the player chooses among the languages that OpenTTD brought") {
    Game game;
    const auto file = game.documents / "OpenTTD/openttd.cfg";
    auto seen = read_languages(game.entry, game.known).value();
    REQUIRE(seen.languages.size() == 2);
    // The packs come in the order of their filenames, not in that of the installation.
    CHECK(seen.languages[0].file == "english.lng");
    CHECK(seen.languages[1].local_name == "Deutsch");
    CHECK(seen.current.empty());

    const auto change = [&](std::string_view language, std::string_view expected) {
        // A success replaces `seen`, so the next call can pass the new revision. The result is the
        // current language, or "! " and the refusal.
        auto changed = change_language(game.store, game.entry, language, expected, game.known);
        return changed ? seen = *changed, seen.current : "! " + changed.error().text;
    };
    const std::string first = seen.revision;
    // A pack is chosen by its filename, not by its name.
    CHECK(change("German", first) == "! Choose an installed OpenTTD language pack.");
    CHECK(change("german.lng", first) == "german.lng");
    CHECK(text_in(file) == "[misc]\r\nlanguage = german.lng\r\n");
    CHECK(read_languages(game.entry, game.known)->revision == seen.revision);
    // The first revision is from before the file was written, so this change might overwrite
    // something unseen.
    CHECK(change("english.lng", first).contains("Reopen Game language before saving."));

    // Choosing the current language again must not touch the file.
    const auto written = std::filesystem::last_write_time(file);
    CHECK(change("german.lng", seen.revision) == "german.lng");
    CHECK(std::filesystem::last_write_time(file) == written);

    // The last line has 4 + 1018 = 1022 bytes and no line end. Adding "\r\n" before a new setting
    // would make it 1024.
    const std::string odd = "a = 1\r\nb = " + std::string(1018, 'b');          // its end makes the last line too long
    write_text(file, odd);
    seen = read_languages(game.entry, game.known).value();
    CHECK(change("german.lng", seen.revision).ends_with("Change its language in the game."));
    CHECK(text_in(file) == odd);

    game.known.shared = game.documents;
    seen = read_languages(game.entry, game.known).value();
    CHECK(seen.shared);
    CHECK(change("", seen.revision) == "! OpenTTD uses a shared configuration. Change its language in the game.");

    // This is still a well-formed pack of the same size, so only a comparison with the recorded
    // content can reject it. With the English pack emptied, no language is left.
    write_text(game.root / "lang/german.lng", pack("German", "Deutsche"));
    write_text(game.root / "lang/english.lng", "");
    CHECK(game.refusal() == "No verified OpenTTD language packs are installed. Repair the game and try again.");
    game.entry.now.managed->current.digest = "0";
    CHECK(game.refusal() == "The selected OpenTTD package fingerprint changed.");
}

TEST_CASE("the launcher finds the settings that OpenTTD will read") {
    Game game;
    const auto personal = game.documents / "OpenTTD/openttd.cfg", beside = game.root / "openttd.cfg",
               own = game.folder / "own/my.CFG";
    CHECK(game.reads(personal));
    CHECK(game.reads(game.documents / "OpenTTD/content_download/openttd.cfg"));
    CHECK(game.reads(beside));
    game.entry.now.arguments = {"-X"};
    CHECK_FALSE(game.reads(personal));
    CHECK(game.reads(beside));
    // Three spellings of the option: joined to another letter, with the path attached, and given
    // twice, where the last one counts. "Z:" is the drive under which Wine shows the root folder.
    // The capital extension of `own` is accepted too.
    for (std::vector<std::string> arguments : {std::vector<std::string>{"-Xc", own}, {"-g", "-x", "-c" + own.string()},
                                               {"-c", "other.cfg", "-Q", "-c", "Z:" + own.string()}}) {
        game.entry.now.arguments = arguments;
        CHECK(game.reads(own));
    }
    game.entry.now.arguments = {};
    game.entry.now.working_directory = game.documents;        // which has its folder OpenTTD: the game goes there first
    CHECK_FALSE(game.reads(game.documents / "openttd.cfg"));

    // A stray word, missing or empty values, a lone dash and unknown options. The launcher refuses
    // them, since it could otherwise pick the wrong settings file.
    for (std::vector<std::string> arguments :
         {std::vector<std::string>{"save.sav"}, {"-c"}, {"-g", ""}, {"-"}, {"-y"}, {"--help"}}) {
        game.entry.now.arguments = arguments;
        CHECK(game.refusal().starts_with("OpenTTD has unrecognized or incomplete launch arguments."));
    }
    game.entry.now.arguments = {"-c", "settings.ini"};
    CHECK(game.refusal().starts_with("OpenTTD uses a custom configuration with a different extension."));
    // The relative path now leads to the package.cfg that was installed with the game. Reading it
    // works, but a change would make it differ from the package.
    game.entry.now.working_directory = game.root;
    game.entry.now.arguments = {"-c", "package.cfg"};
    CHECK(change_language(game.store, game.entry, "", read_languages(game.entry, game.known)->revision, game.known)
              .error().text ==
          "This OpenTTD settings file is owned by the installed package. Change the language in the game.");
}
