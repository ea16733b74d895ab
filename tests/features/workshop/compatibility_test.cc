/*
 * Fills a temporary mods folder with small archives and manifests and runs the checks that stand
 * before an install, a repair and a removal. `Mods::check` stages a pack beside the folder and
 * describes it; a test then adds or damages entries and compares the error's text, code or token.
 * A judgement that lets a change through can be asked again with `ensure_unchanged` after the
 * folder has changed. Several tests build up one folder step by step, so the order of their lines
 * matters.
 */
#include "workshop/compatibility.h"
#include "base/digest.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/packs.h"
#include <doctest/doctest.h>

using namespace workshop;

namespace {

constexpr std::string_view listing = "0b9b5a70-0000-4000-8000-000000000001";

// A folder of mods, and a pack that waits beside it.
struct Mods {
    Mods() { std::filesystem::create_directory(folder / "mods"); }

    // Writes the staged file anew on each call, with digest and size taken from the same bytes, so
    // an earlier PackCheck no longer fits once another pack has been staged. `pack_file` is just a
    // path here; nothing lies there until a test writes it.
    PackCheck check(std::string_view staged = make_texture_pack({1, 2, 3}), std::string_view extension = "rtz") const {
        write_text(folder / "incoming.part", staged);
        return {.staged = folder / "incoming.part", .pack_file = mods / fmt::format("tolvu-{}.{}", listing, extension),
                .overlap_scope = "scope", .pack = {"publication", "1.0.0", sha256_hex(staged), staged.size()},
                .game_id = "mm"};
    }
    void put(const std::string& name, std::string_view content) const { write_text(mods / name, content); }

    TemporaryFolder folder;
    std::filesystem::path mods = folder / "mods";
};

// An empty text stands for success, so one comparison covers both outcomes.
template <class T> std::string problem(const Result<T>& answer) { return answer ? "" : answer.error().text; }
std::string code(const Result<Judged>& answer) { return answer ? "" : answer.error().code; }

// Takes a refused answer only, since it reads the error without looking whether there is one.
// Details without a token give an empty text.
std::string token(const Result<Judged>& answer) {
    return json::View::of(answer.error().details).value().find<std::string>("/overlap/token").value_or("");
}

}

TEST_CASE("a pack goes live beside mods that it does not touch") {
    const Mods mods;
    mods.put("other.rtz", make_texture_pack({4, 5}));
    mods.put("older.rtz", make_texture_pack({1, 2}, 4));      // its hashes mean something else
    mods.put("notes.txt", "mine");
    mods.put("LOUD.RTZ", "no archive, and no mod to the game");
    std::filesystem::create_directories(mods.mods / ".tolvu-workshop-v1");
    std::filesystem::create_directories(mods.mods / "folder");
    write_text(mods.mods / "folder" / "mod.json", mod_manifest("folder_mod"));
    const auto check = mods.check();
    write_text(check.pack_file, make_texture_pack({1, 2, 3}));                  // the copy that is replaced
    const auto judged = check_pack_compatibility(check);
    CHECK(problem(judged) == "");

    // A text file is no mod, so its change does not matter. The manifest written below is still a
    // proper one, yet its new version makes the judgement stale.
    mods.put("notes.txt", "changed");
    CHECK(judged->ensure_unchanged());
    write_text(mods.mods / "folder" / "mod.json", mod_manifest("folder_mod", "2.0.0"));
    CHECK(problem(judged->ensure_unchanged()) == "Tolvu could not check folder. Review that mod and retry.");
}

TEST_CASE("an overlap goes live once the player has accepted exactly this one") {
    const Mods mods;
    auto check = mods.check();
    // No archive overlaps yet, so there is nothing that this token could have accepted.
    check.accepted_overlap = "some";
    CHECK(problem(check_pack_compatibility(check)) ==
          "The overlap changed. Retry the install to check the current packs.");
    check.accepted_overlap.reset();
    mods.put("sails.rtz", make_texture_pack({3, 4}));
    // {1, 2, 3} and {3, 4} have one texture in common.
    const auto one = check_pack_compatibility(check);
    CHECK(problem(one) == "sails.rtz replaces 1 of the same texture. Review the overlap before installing.");
    CHECK(code(one) == "workshop_compatibility_held");
    CHECK(token(one).size() == 64);
    mods.put("Anchors.rtz", make_texture_pack({2, 3}));
    mods.put("zebra.rtz", make_texture_pack({2, 3}));
    const auto three = check_pack_compatibility(check);
    CHECK(problem(three) ==
          "3 installed archives share textures with this pack. Review the overlap before installing.");
    CHECK(three.error().details.contains(R"([{"fileName":"Anchors.rtz","sharedTextures":2},{"fileName":"sails.rtz")"));

    check.accepted_overlap = token(three);
    CHECK(problem(check_pack_compatibility(check)) == "");
    // Each change works on a copy of the check, but the last one also renames a file on the disk,
    // so it has to stay last. Contents and counts remain equal there; the name alone makes the old
    // token void.
    for (auto change : {+[](PackCheck& c) { c.overlap_scope = "other"; },
                        +[](PackCheck& c) { c.pack.publication_id = "b"; },
                        +[](PackCheck& c) { c.accepted_overlap = "some"; },
                        +[](PackCheck& c) { std::filesystem::rename(c.pack_file.parent_path() / "zebra.rtz",
                                                                    c.pack_file.parent_path() / "horse.rtz"); }}) {
        auto changed = check;
        change(changed);
        CHECK(problem(check_pack_compatibility(changed)) ==
              "The overlapping packs changed. Review the current overlap before installing.");
    }
    // With horse.rtz in place the accepted token is stale as well, so this message shows that the
    // staged bytes are compared with their digest first.
    write_text(check.staged, make_texture_pack({1, 2, 3, 4}));
    CHECK(problem(check_pack_compatibility(check)) ==
          "The staged Workshop download changed. Retry the install to check it again.");
}

TEST_CASE("the token of an overlap is the same everywhere") {
    const Mods mods;
    auto check = mods.check();
    const std::string other = make_texture_pack({3});
    mods.put("a.rtz", other);
    // Spells out the hashed bytes: the pack's digest goes in as hex, the other archive's as
    // `sha256` returns it, then a 64-bit count of shared textures, here 1 for {1, 2, 3} and {3}.
    // Another order or a dropped zero byte would change the token, and what a player had accepted
    // would no longer match.
    std::string record = std::string("tolvu-workshop-overlap-v1") + '\0' + check.pack_file.native() + '\0' + "scope" +
                         "publication" + check.pack.archive_sha256 + "a.rtz" + '\0';
    record += text_of(sha256(other));
    append_number<std::uint64_t>(record, 1);
    CHECK(token(check_pack_compatibility(check)) == sha256_hex(record));
}

TEST_CASE("of several problems the first by name is told") {
    const Mods mods;
    // The folder's problems are added from the back of the alphabet to the front, so each new one
    // must displace the one before. b.nrm comes ahead of C.nrm, which plain byte order would not
    // give: 'C' is 67 and 'b' is 98.
    const auto check = mods.check(make_mod(mod_manifest("sky", "1.0.0", R"(, "dependencies": ["stars"])")), "nrm");
    CHECK(problem(check_pack_compatibility(check)) ==
          "sky needs a dependency. Install the required raradu mod stars and retry.");
    CHECK(code(check_pack_compatibility(check)) == "workshop_requirements_held");
    mods.put("d.rtz", "damaged");
    CHECK(problem(check_pack_compatibility(check)) == "Tolvu could not check d.rtz. Review that mod and retry.");
    mods.put("C.nrm", make_mod(mod_manifest("sky")));
    CHECK(problem(check_pack_compatibility(check)) ==
          "C.nrm uses the same runtime mod ID. Remove the duplicate before retrying.");
    std::filesystem::create_symlink("C.nrm", mods.mods / "b.nrm");
    CHECK(problem(check_pack_compatibility(check)) == "Tolvu could not check b.nrm. Review that mod and retry.");
    std::filesystem::create_directory(mods.mods / "A");
    write_text(mods.mods / "A" / "mod.json", "{}");
    CHECK(problem(check_pack_compatibility(check)) == "Tolvu could not check A. Review that mod and retry.");
    // Damage to the staged pack itself is told ahead of the folder's entries, even of A.
    CHECK(problem(check_pack_compatibility(mods.check("damaged"))) == "The pack's metadata could not be checked.");
}

TEST_CASE("a folder has up to 1,000 entries, and 64 of them may overlap") {
    const Mods mods;
    const auto check = mods.check();
    // 64 overlapping archives are still listed, and "one more.rtz" is the 65th. With 935 text
    // files, 65 to 999, the folder reaches 1,000 entries, and 1000.txt is one too many. The staged
    // file lies outside and does not count.
    for (int i = 0; i < 64; ++i) mods.put(fmt::format("{}.rtz", i), make_texture_pack({1}));
    CHECK(problem(check_pack_compatibility(check)).starts_with("64 installed archives"));
    mods.put("one more.rtz", make_texture_pack({1}));
    CHECK(problem(check_pack_compatibility(check)) == "Too many overlapping archives to review together.");
    for (int i = 65; i < 1000; ++i) mods.put(fmt::format("{}.txt", i), "");
    CHECK(problem(check_pack_compatibility(check)) == "Too many overlapping archives to review together.");
    mods.put("1000.txt", "");
    CHECK(problem(check_pack_compatibility(check)) == "Tolvu could not check the game’s mods folder.");
}

TEST_CASE("a repair puts up with everything that was wrong before, but not with what the pack itself lacks") {
    const Mods mods;
    auto check = mods.check(make_mod(mod_manifest("sky")), "nrm");
    // Captures `check` by reference, so it also judges the pack that is assigned further down.
    const auto goes_live = [&](bool is_repair) {
        check.is_repair = is_repair;
        return problem(check_pack_compatibility(check));
    };
    // The staged pack brings sky but not lost, which is missing with or without it. That holds up
    // a plain install, not a repair.
    mods.put("needy.nrm", make_mod(mod_manifest("needy", "1.0.0", R"(, "dependencies": ["sky", "lost"])")));
    CHECK(goes_live(false).starts_with("needy needs a dependency."));
    CHECK(goes_live(true) == "");
    write_text(check.pack_file, "damaged");
    CHECK(goes_live(false) == "The pack's metadata could not be checked.");
    CHECK(goes_live(true) == "");
    mods.put("tolvu-0b9b5a70-0000-4000-8000-000000000002.rtz", "damaged");
    CHECK(goes_live(false).starts_with("Tolvu could not check tolvu-0b9b5a70"));
    CHECK(goes_live(true) == "");
    // Unlike the damaged file whose name has the tolvu- form, one under another name holds up even
    // a repair.
    mods.put("own.rtz", "damaged");
    CHECK(goes_live(true) == "Tolvu could not check own.rtz. Review that mod and retry.");
    std::filesystem::remove(check.pack_file.parent_path() / "own.rtz");

    check = mods.check(make_mod(mod_manifest("sky", "1.0.0", R"(, "dependencies": ["stars"])")), "nrm");
    CHECK(goes_live(true) == "sky needs a dependency. Install the required raradu mod stars and retry.");
}

TEST_CASE("what a review recorded is held against the mods that are there") {
    const Mods mods;
    const auto candidate = mod_formats::read_manifest(mod_manifest("sky")).value();
    const auto problem = [&](std::string_view id = listing) {
        const auto checked = check_local_requirements(mods.mods, id, candidate, {});
        return checked ? "" : checked.error().text;
    };
    CHECK(problem() == "");
    mods.put(fmt::format("tolvu-{}.rtz", listing), make_mod(mod_manifest("sky", "0.9.0")));      // its own
    CHECK(problem() == "");
    mods.put("b.rtz", "damaged");
    CHECK(problem() == "Tolvu couldn’t read the requirements for b.rtz.");
    mods.put("a.nrm", make_mod(mod_manifest("sky")));
    CHECK(problem() == "a.nrm uses the same runtime mod ID. Resolve the duplicate before installing.");
    // The same listing in capitals is refused outright, without a word about a.nrm.
    CHECK(problem("0B9B5A70-0000-4000-8000-000000000001") == "Tolvu couldn’t safely check the game’s mods folder.");
    // A missing folder counts as one without mods, while a link to the very same mods is refused.
    std::filesystem::rename(mods.mods, mods.folder / "elsewhere");
    CHECK(problem() == "");
    std::filesystem::create_directory_symlink("elsewhere", mods.mods);
    CHECK(problem() == "Tolvu couldn’t safely check the game’s mods folder.");
}

TEST_CASE("a pack stays while other mods require it") {
    const Mods mods;
    const auto pack = mods.mods / fmt::format("tolvu-{}.rtz", listing);
    write_text(pack, make_mod(mod_manifest("sky")));
    const auto dependent = [&](const std::string& id, std::string_view more) {
        mods.put(id + ".nrm", make_mod(mod_manifest(id, "1.0.0", more)));
    };
    dependent("optional", R"(, "optional_dependencies": ["sky"])");
    // Has nothing but an ID, a game and its dependencies, and is not counted as a dependent
    // although it names sky.
    mods.put("bare.nrm", make_mod(R"({"id": "bare", "game_id": "mm", "dependencies": ["sky"]})"));
    const auto judged = check_pack_removal(pack, "mm");
    CHECK(problem(judged) == "");
    mods.put("bare.nrm", "damaged");
    CHECK(problem(judged->ensure_unchanged()) ==
          "Tolvu couldn’t check bare.nrm. Review that mod before retrying removal.");
    std::filesystem::remove(mods.mods / "bare.nrm");

    const std::string then = " Remove or update the dependent mods before retrying.";
    dependent("beta", R"(, "dependencies": ["sky"])");
    CHECK(problem(check_pack_removal(pack, "mm")) == "The beta requires this pack." + then);
    CHECK(code(check_pack_removal(pack, "mm")) == "workshop_removal_held");
    // The same dependents do not count when the removal is judged for another game.
    CHECK(problem(check_pack_removal(pack, "oot")) == "");
    // A dependency with a version counts like one without. The first by name is told and the
    // others are counted: of two dependents 1 other mod, of three 2 other mods.
    dependent("Alpha", R"(, "dependencies": ["sky:3.0.0"])");
    CHECK(problem(check_pack_removal(pack, "mm")) == "The Alpha and 1 other installed mod require this pack." + then);
    dependent("gamma", R"(, "dependencies": ["sky"])");
    CHECK(problem(check_pack_removal(pack, "mm")) == "The Alpha and 2 other installed mods require this pack." + then);

    // A mod that cannot be read is told ahead of the dependents already found, and damage to the
    // pack itself ahead of both.
    mods.put("z.rtz", "damaged");
    CHECK(problem(check_pack_removal(pack, "mm")) ==
          "Tolvu couldn’t check z.rtz. Review that mod before retrying removal.");
    write_text(pack, "damaged");
    CHECK(problem(check_pack_removal(pack, "mm")) ==
          "Tolvu couldn’t verify the installed mod. Repair it before removal.");
}
