/*
 * Checks how launch arguments are put into one line and how a game's launch profiles are stored,
 * selected and applied. Game has a library entry made by hand, which is not stored, while the
 * profiles are in launch-profiles-v1.json and persist between calls. change sends a wish together
 * with the binding of the current entry, and started applies the selected profile to that entry.
 * Tests change the entry or the files between such calls to imitate a move or another program.
 */
#include "library/launch_profiles.h"
#include "support/program.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <random>

using namespace library;

namespace {

struct Game : TemporaryFolder {
    library::Entry entry;

    // The program is written first, because validating it yields the path and the hash that the
    // entry needs.
    Game() {
        const auto program = files::validate_windows_executable(write_program(path / "old/Game.exe")).value();
        entry = {.game_id = "openttd",
                 .now = {.executable = program.path, .sha256 = program.sha256, .arguments = {"-own"}}};
    }
    // Made from an empty list of profiles, so it rests on the entry alone. change asks for it anew
    // at each call and thus does not send an outdated one.
    ExecutableBinding binding() const { return view_launch_profiles({}, entry)->binding; }
    std::string change(const ProfileChange& wanted) const {
        return told(change_launch_profiles(path, entry, binding(), wanted));
    }
    // The profiles' names, those that need review with a "?", and "*" after the selected one.
    static std::string told(const Result<ProfilesView>& view) {
        if (!view) return view.error().text;
        std::string names;
        for (auto& profile : view->profiles)
            names += (names.empty() ? "" : " ") + profile.name + (profile.needs_review ? "?" : "") +
                (view->selected == profile.id ? "*" : "");
        return names;
    }
    // Reads the file again and compares with the name as it was stored, so " Alpha " is found as
    // "Alpha". An unknown name gives an empty id.
    Uuid id_of(std::string_view name) const {
        const auto view = view_launch_profiles(read_launch_profiles(path).value(), entry).value();
        for (auto& profile : view.profiles) if (profile.name == name) return profile.id;
        return {};
    }
    std::string started() const {
        const auto applied = apply_launch_profile(path, entry);
        if (!applied) {
            CHECK(applied.error().code == "other_profile");   // pages lead to the launch options by it
            return applied.error().text;
        }
        const library::Target& now = applied->now;
        // For example "-own in /x/mine". Without arguments the text starts with " in ", and
        // without a folder nothing follows it.
        return quote_arguments(now.arguments).value() + " in " + now.working_directory.value_or("").string();
    }
};

const std::string other =
    "This launch profile belongs to a different executable. Review it for the current installation or select Default.";

}

TEST_CASE("arguments are quoted so that they come apart the same way") {
    // Backslashes are doubled inside double quotes. Two quoted parts side by side are still one
    // word, as in '$1'"'" for $1 and an apostrophe, and an empty word needs quotes so as not to
    // vanish.
    for (auto& [word, line] : {std::pair("-w", "-w"), {"C:\\Games\\My Game\\data", R"("C:\\Games\\My Game\\data")"},
                               {"it's", "\"it's\""}, {"C:/Games/data", "C:/Games/data"}, {"", "''"}, {"a^b", "a'^b'"},
                               {"$1'", "'$1'\"'\""}, {"a=b", "'a=b'"}, {"é", "'é'"}})
        CHECK(quote_arguments({word}) == line);
    // The length is given because a plain literal would end at the NUL.
    CHECK(quote_arguments({std::string("a\0b", 3)}).error() == Error("The saved launch arguments are invalid."));

    // The fixed seed gives the same words in each run: up to four words of up to seven characters,
    // from the 15 that matter most to quoting. Empty lists and empty words are among them.
    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i) {
        std::vector<std::string> words(random() % 5);
        for (auto& word : words)
            for (auto left = random() % 8; left; --left) word += "ab '\"\\^$!`#=\n~*"[random() % 15];
        CHECK(files::parse_launch_arguments(quote_arguments(words).value()) == words);
    }
}

TEST_CASE("a game has up to twelve profiles with names of their own") {
    const Game game;
    CHECK(game.change(SelectProfile{}) == "");
    // Selecting Default leaves nothing to store for the game, so it has no key in the file.
    CHECK(text_in(game / "launch-profiles-v1.json") == "{}");
    // The spaces around Alpha are dropped, and the list is sorted without regard to case, so Alpha
    // comes before beta.
    for (auto name : {"beta", " Alpha ", "gamma"}) game.change(SaveProfile{{}, name, "", {}});
    CHECK(game.change(SelectProfile{game.id_of("beta")}) == "Alpha beta* gamma");
    for (auto& [name, refusal] : {std::pair("ALPHA", "A profile with that name already exists."),
                                  {" default ", "Choose a name other than Default for this launch profile."},
                                  {"a\tb", "Choose a name other than Default for this launch profile."},
                                  {"a\vb", "Use text up to 60 characters, without control characters."}})
        CHECK(game.change(SaveProfile{{}, name, "", {}}) == refusal);
    // A refused change must leave the profile as it was. The next one changes just the case of its
    // own name, which is no duplicate, and keeps it selected.
    CHECK(game.change(SaveProfile{game.id_of("beta"), "BETA", "\"", {}}) ==
          "Close the quotation marks in your launch arguments.");
    CHECK(game.change(SaveProfile{game.id_of("beta"), "BETA", "", {}}) == "Alpha BETA* gamma");

    // Three exist already, so 4 to 12 fill the list.
    for (int i = 4; i <= 12; ++i) game.change(SaveProfile{{}, fmt::format("p{}", i), "", {}});
    CHECK(game.change(SaveProfile{{}, "one more", "", {}}) == "Save up to 12 launch profiles per game.");
    // No star is left, since the removed profile was the selected one. Names are compared by
    // character, hence p10 before p4.
    CHECK(game.change(RemoveProfile{game.id_of("BETA")}) == "Alpha gamma p10 p11 p12 p4 p5 p6 p7 p8 p9");
    // With eleven profiles there is room, so the refusal is due to the unknown id, for which no
    // new profile is made.
    CHECK(game.change(SaveProfile{Uuid::random(), "x", "", {}}) ==
          "This launch profile was removed. Create a new one.");
    CHECK(game.change(SelectProfile{Uuid::random()}) == "The selected launch profile was removed.");
    // Stands for a page that was opened while the game had another binding.
    auto expected = game.binding();
    expected.asset_id = 1;
    CHECK(Game::told(change_launch_profiles(game.path, game.entry, expected, SelectProfile{})) ==
          "The selected executable changed. Reopen Launch profiles to review it.");
}

TEST_CASE("the selected profile decides how the game starts, also after it was moved, but not for another program") {
    Game game;
    game.entry.now.working_directory = game / "mine";
    game.entry.cartridge_arguments_asset = 5;
    CHECK(game.started() == "-own in " + (game / "mine").string());
    const std::string data = "-data=" + (game / "old/data").string();
    std::filesystem::create_directory(game / "old/mods");
    // The folder is named in two ways, inside an argument after "-data=" and as the working
    // directory, and both have to follow the move below.
    game.change(SaveProfile{{}, "fast", data + " --fast", (game / "old/mods").string()});
    game.change(SelectProfile{game.id_of("fast")});
    CHECK(game.started() == fmt::format("'{}' --fast in {}", data, (game / "old/mods").string()));
    // The profile's arguments take the place of the entry's own, so the asset that belonged to
    // those is dropped.
    CHECK_FALSE(apply_launch_profile(game.path, game.entry)->cartridge_arguments_asset);

    std::filesystem::remove(game / "old/mods");               // a copy lacks empty folders
    std::filesystem::rename(game / "old", game / "new");
    // The files have moved already; now the entry learns the new program path and the move itself.
    // The stored profile still has the old paths, which are translated when it is applied.
    game.entry.now.executable = game / "new/Game.exe";
    game.entry.relocated_roots = {{game / "old", game / "new"}};
    CHECK(game.change(SelectProfile{game.id_of("fast")}) == "fast*");
    CHECK(game.started() == fmt::format("'-data={}' --fast in {}", (game / "new/data").string(),
                                        (game / "new/mods").string()));
    CHECK(std::filesystem::is_directory(game / "new/mods"));

    // The hash in the entry is now outdated, so nothing may be saved for a program that was not
    // looked at again.
    write_program(game.entry.now.executable, "another");
    CHECK(game.change(SaveProfile{game.id_of("fast"), "fast", "", {}}) ==
          "The executable changed on disk. Review it in Manage files before saving this launch profile.");
    // With the new hash accepted, the profile still belongs to the earlier program. It can be
    // neither started nor selected until it is saved again, which ties it to the present one.
    game.entry.now.sha256 = files::validate_windows_executable(game.entry.now.executable)->sha256;
    CHECK(game.started() == other);
    CHECK(game.change(SelectProfile{game.id_of("fast")}) == other);
    std::filesystem::remove(game / "new/mods");
    CHECK(game.change(SaveProfile{game.id_of("fast"), "fast", "", (game / "new/mods").string()}) == "fast*");
    CHECK(game.started() == " in " + (game / "new/mods").string());
}

TEST_CASE("a file that is no list of profiles stays as it is") {
    const Game game;
    const auto file = game / "launch-profiles-v1.json";
    // Cut off in the middle, without profiles, with an unknown key, and with a profile that lacks
    // its fields.
    for (auto content : {"{", R"({"openttd":{"selected":null}})", R"({"openttd":{"profiles":{},"icon":1}})",
                         R"({"openttd":{"profiles":{"x":{}}}})"}) {
        write_text(file, content);
        CHECK(game.change(SelectProfile{}) == "Local data could not be read. Keep a copy before repairing it.");
        CHECK(text_in(file) == content);
    }
    // The file behind the link still has the last bad content, so the different message shows that
    // the link is noticed first.
    std::filesystem::rename(file, game / "elsewhere");
    std::filesystem::create_symlink(game / "elsewhere", file);
    CHECK(game.change(SelectProfile{}) == "The local launch profiles file cannot be redirected.");
}
