/*
 * Runs the actions on a mod that consists of a payload and a native library, with a temporary game
 * and a local service that serves the archive. The tests compare the two files, the saved registry
 * entry and the state folder, which holds the receipt and the folders of changes. Several of them
 * kill an action at a chosen step or make the disk refuse one, then run another action and check
 * that it finishes or undoes what was left. Most start from publish, which decides what counts as
 * the current release, and an act of "subscribe".
 */
#include "json/read.h"
#include "mod_folder/native_files.h"
#include "mods/actions.h"
#include "preferences/document.h"
#include "support/installation.h"
#include "support/killed.h"
#include "support/local_service.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/spelled.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <ranges>

using support::Reply;
using mod_folder::native_change_staged, mod_folder::native_files_conflict;
using namespace mods;

namespace {

// Has the game, and finds a mod of this test where the reviewed one would be.
struct Player : Profile {
    // The service has a folder of its own because one test keeps overwriting the profile's folder
    // with an earlier copy.
    TemporaryFolder kept;
    support::LocalService service{{.folder = kept.path, .hosts = {"mods.tolvu.example"}}};
    net::Client client{service.endpoints()};
    // The state folder lies inside mods, so removing mods also removes the receipt and the
    // changes, but not the registry, which is in the profile's folder.
    const files::Path root = folder / "game", mods = root / "mods", state = mods / ".tolvu-native-kv-v1",
                      payload_file = mods / "tolvu-be4ca5be-f42c-bf96-17f9-389e674a73d7.nrm",
                      library_file = mods / "WendmarkRaradu_KV005.dll";
    // library and payload hold the bytes of the release published last, which is_installed
    // compares with the disk.
    std::string library, payload, policies;
    Policy policy = load_native_policy(Reviewed()).value();
    Reviewed reviewed;
    Subscriptions subscriptions;

    Player() {
        reviewed.source_mods = "[]";
        service.script("GET /api/mods",
                       Reply{200, fmt::format(R"({{"version": 3, "mods": {}}})", reviewed.native_mods)});
        publish("code");

        const files::Path program = write_program(root / "Zelda64Raraduiled.exe");
        write_text(root / "portable.txt", "");
        const auto core = store.lock();
        REQUIRE((*core)->preferences->change([](auto& next) { next.settings.offline = false; }));
        REQUIRE(library::put_library_entry(*(*core)->library, {
            .game_id = "zelda64", .title = "Zelda 64",
            .now = {.executable = program, .sha256 = sha256_hex(windows_program()),
                    .managed = {{.current = {.root = root, .executable = program, .version = "v1.2.2"}}}}}));
    }

    // The one release that is reviewed from now on.
    void publish(const std::string& code) {
        // The order is fixed by the hashes: payload and library are built first, then the archive
        // from both, and last the policy from all three. The code goes into both files, so another
        // code changes every size or hash that matters while the version stays the same. Files
        // already installed are not touched and so become those of an earlier release.
        library = code;
        const json::Object libraries{{policy.module, json::Array(policy.exports.begin(), policy.exports.end())}};
        // The code rides along in the dependencies argument: after the empty list comes one more
        // key, which works because mod pastes that argument in as raw JSON.
        payload = mod(policy.nrm_id, fmt::format(R"([], "code": "{}")", code), policy.version,
                      json::compact(json::Value(libraries)));
        const std::string archive = make_zip({{policy.payload.path, payload}, {policy.library.path, library}});
        policy.archive_bytes = archive.size(), policy.archive_sha256 = sha256_hex(archive);
        policy.payload.bytes = payload.size(), policy.payload.sha256 = sha256_hex(payload);
        policy.library.bytes = library.size(), policy.library.sha256 = sha256_hex(library);
        policies = json::compact(std::vector{policy});
        reviewed.native_policies = policies;
        service.script("GET " + policy.archive_url, Reply{200, archive});
    }
    // A mod here is a zip with nothing but its mod.json. The arguments needs and libraries must be
    // valid JSON text, since they are pasted in without quotes.
    static std::string mod(std::string_view id, std::string_view needs, std::string_view version = "1.0.0",
                           std::string_view libraries = "{}") {
        return make_zip({{"mod.json", fmt::format(
            R"({{"id": "{}", "version": "{}", "game_id": "mm", "minimum_raradu_version": "1.2.0",
                 "display_name": "{}", "authors": [], "native_libraries": {}, "dependencies": {}}})",
            id, version, id, libraries, needs)}});
    }
    // Reads the registry from disk on each call, so the tests see what an action saved and not
    // what it held in memory.
    Registry registry() const { return load_subscription_registry(folder.path).value(); }
    Subscription entry() const { return registry().entries[policy.id]; }
    // Builds the change anew each time, as if the launcher had just started, and gives an empty
    // string on success.
    std::string act(std::string_view action) {
        ModChange change{store, client, reviewed, subscriptions, {}, folder.path, registry()};
        const Mod mod = find_supported_managed_mod(reviewed, policy.id).value();
        const auto done = run_source_mod_action(change, mod, spelled<Action>(action));
        return done ? "" : done.error().text;
    }
    // Not the opposite of is_gone: with one file present, or with other contents, both are false.
    bool is_installed() const { return text_in(payload_file) == payload && text_in(library_file) == library; }
    bool is_gone() const { return !exists(payload_file) && !exists(library_file); }
    std::size_t downloads() const { return service.asked("GET " + policy.archive_url).size(); }
    // The state folder must exist, or the iterator throws. Leftover change folders are what is
    // counted, so zero means that a change cleaned up after itself.
    int count_changes() const {
        int count = 0;
        for (auto& entry : std::filesystem::directory_iterator(state))
            count += entry.path().filename().native().starts_with("change-");
        return count;
    }
    // Whether what the player had in one of the files lies where a change put it.
    bool has_retired(std::string_view name, std::string_view content) const {
        for (auto& entry : std::filesystem::recursive_directory_iterator(state))
            if (entry.path().filename() == name && text_in(entry.path()) == content) return true;
        return false;
    }
};

constexpr char no_previous[] = "There is no previous installed native bundle to restore yet.";

}

TEST_CASE("a mod with code of its own comes, stays, comes back and goes with its library") {
    Player player;
    CHECK(player.act("rollback") == "There is no installed native bundle to restore.");
    REQUIRE(player.act("subscribe") == "");
    CHECK(player.is_installed());
    CHECK(player.entry().version == "0.0.5");
    // A first install has nothing before it, so there is no generation to go back to.
    CHECK(player.act("rollback") == no_previous);
    CHECK(player.act("update") == "");
    CHECK(player.count_changes() == 0);

    // The mod is named as a dependency in shop's mod.json, so removing it would break shop; the
    // refusal has to leave both files in place.
    write_text(player.mods / "shop.nrm", Player::mod("shop", R"(["Wendmark_KV"])"));
    CHECK(player.act("unsubscribe") == "shop requires this pack. Remove or update the dependent mods before retrying.");
    CHECK(player.is_installed());
    std::filesystem::remove(player.mods / "shop.nrm");
    CHECK(player.act("unsubscribe") == "");
    CHECK(player.is_gone());
    CHECK(player.entry().status == Status::unsubscribed);

    // After an unsubscribe, the generation to go back to is the one that was just removed.
    CHECK(player.act("rollback") == "");
    CHECK(player.is_installed());
    CHECK(player.entry().status == Status::restored);
    std::filesystem::remove(player.library_file);
    CHECK(player.act("subscribe") == "");
    CHECK(player.is_installed());
    // The rollback and the second subscribe both brought files back without asking the service
    // again, so they must come from a copy kept on disk.
    CHECK(player.downloads() == 1);
    CHECK(player.count_changes() == 0);                       // what they moved away was the release's own
}

TEST_CASE("a mod can leave an older version of the game than it was made for, and a changed library is noticed") {
    Player player;
    REQUIRE(player.act("subscribe") == "");
    const auto looks = [&] { return look_at_mods(player.store, player.reviewed, player.registry()); };
    const auto before = looks();
    // Writes the same bytes again, yet the look must differ: it goes by more than the contents.
    write_text(player.library_file, player.library);
    CHECK(looks() != before);

    auto core = player.store.lock().value();
    auto older = *core->library->find("zelda64");
    // The policy's minimum lies above 1.1.9, so an update is refused, but the removal still goes
    // through.
    older.now.managed->current.version = "v1.1.9";
    REQUIRE(library::put_library_entry(*core->library, older));
    // Gives up the lock first, because act hands the store on to the action.
    core.release();
    CHECK(player.act("update") == "Update the managed raradu build before using this native mod.");
    CHECK(player.act("unsubscribe") == "");
    CHECK(player.is_gone());
}

TEST_CASE("only the reviewed archive brings a library, and only beside mods that it gets on with") {
    Player player;
    // Exactly as long as the expected archive, so only the hash can tell them apart.
    const std::string other_archive(player.policy.archive_bytes, 'x');
    player.service.script("GET " + player.policy.archive_url, Reply{200, other_archive});
    CHECK(player.act("subscribe") == "The native mod archive differs from its reviewed size or SHA-256.");
    CHECK(player.is_gone());
    // The failed attempt is recorded in the registry although no file was installed.
    CHECK(player.entry().status == Status::needs_attention);

    Player other;
    std::filesystem::create_directories(other.mods);
    // The payload itself under another file name: the duplicate is recognised by the ID inside it.
    // The refusal must come before the library is placed, as neither file may appear.
    write_text(other.mods / "copy.nrm", other.payload);
    CHECK(other.act("subscribe") == "copy.nrm uses the same runtime mod ID. Remove the duplicate before retrying.");
    CHECK(other.is_gone());
}

TEST_CASE("files that the player put there or changed are never lost") {
    Player player;
    std::filesystem::create_directories(player.mods);
    write_text(player.library_file, "mine");
    // Nothing of this mod is installed yet, so even a repair has no claim to a file that was there
    // before it.
    for (const char* action : {"subscribe", "repair"}) {
        CHECK(player.act(action) == native_files_conflict);
        CHECK(text_in(player.library_file) == "mine");
        CHECK(player.count_changes() == 0);
    }
    std::filesystem::remove(player.library_file);
    REQUIRE(player.act("subscribe") == "");

    write_text(player.library_file, "changed");
    CHECK(player.act("update") == native_files_conflict);
    // The removal succeeds but leaves the changed library where it is, and the status tells the
    // player so.
    CHECK(player.act("unsubscribe") == "");
    CHECK(player.entry().status == Status::unsubscribed_local_copy_kept);
    CHECK(text_in(player.library_file) == "changed");
    CHECK(player.act("repair") == "");
    CHECK(player.is_installed());
    // Once the mod has been installed, a repair may replace the changed file, but moves it aside
    // first. The 1 in the name stands for the library.
    CHECK(player.has_retired("retired-1", "changed"));
    // This change folder stays because it holds the player's own file; those with nothing but the
    // release's files are cleared away.
    CHECK(player.count_changes() == 1);
}

TEST_CASE("an earlier release leaves or makes room for the reviewed one, wherever its install was cut off") {
    Player player;
    int step = 1;
    // Each round kills the install three steps later than the last, until one runs to its end.
    // That last round leaves a complete earlier release for the update to replace.
    for (bool killed = true; killed; step += 3) {             // each phase has more
        INFO("killed at step " << step);
        std::filesystem::remove_all(player.mods);
        player.publish("earlier code");
        killed = killed_at(step, [&] { (void)player.act("subscribe"); });
        // From here on, whatever the killed install left belongs to a release that the policy no
        // longer describes, and the update must still recognise it as its own and not as the
        // player's.
        player.publish("code");
        CHECK(player.act("update") == "");
        CHECK(player.is_installed());
        CHECK(player.count_changes() == 0);
    }
    // Guards against a loop that ends at once and proves nothing. The steps run 1, 4, 7 and grow
    // once more after the unkilled round, so 22 means at least six kills.
    CHECK(step > 20);
    // The update kept the earlier release as the previous generation, but its hashes are not those
    // of the policy, so it may not come back.
    CHECK(player.act("rollback") == "This native mod generation is not in the client's reviewed release set.");

    // The installed files now differ from the current policy, and the removal must still know them
    // as installed by the launcher.
    player.publish("the next code");
    CHECK(player.act("unsubscribe") == "");
    CHECK(player.is_gone());
}

TEST_CASE("a change that the disk refuses is staged and goes on the next time") {
    Player player;
    REQUIRE(player.act("subscribe") == "");
    {
        const auto refuse = [] { return std::make_error_code(std::errc::permission_denied); };
        // The receipt is already written when the disk refuses, so the change is on record and can
        // go on later. The refusal lasts as long as this object, hence the block around it.
        const At at(files::Step::rename, 2, player.mods, refuse);               // after the receipt's
        CHECK(player.act("unsubscribe") == native_change_staged);
    }
    CHECK(player.is_installed());
    // A rollback would start a second change over the unfinished one; repeating the unsubscribe
    // finishes it instead.
    CHECK(player.act("rollback") == "Finish the pending native mod change before restoring a generation.");
    CHECK(player.act("unsubscribe") == "");
    CHECK(player.is_gone());
}

TEST_CASE("killed at any moment, the payload never stands without its library, and the next action succeeds") {
    Player player;
    TemporaryFolder before;
    const std::string mine = "changed by the player";
    // The action is the one that gets killed, next is the one that follows, and is_installed is
    // what must hold after next.
    struct Round { std::string action, next; bool is_installed; };
    const Round rounds[] = {{"subscribe", "unsubscribe", false},
                            {"subscribe", "update", true},
                            {"unsubscribe", "update", true},
                            {"unsubscribe", "unsubscribe", false},
                            {"repair", "repair", true}};
    for (const auto& [action, next, is_installed] : rounds) {
        const bool is_repair = action == "repair", was_installed = action != "subscribe";
        std::filesystem::remove_all(player.mods);
        if (was_installed) REQUIRE(player.act("subscribe") == "");
        // A repair needs something to repair, so both files get contents that must never be lost.
        if (is_repair) write_text(player.payload_file, mine), write_text(player.library_file, mine);
        // A copy of the whole profile, registry and receipt included, so that each kill starts
        // from exactly the same state.
        copy_folder(player.folder.path, before.path);
        int step = 1;
        for (bool killed = true; killed; ++step) {
            INFO(action << " killed at step " << step << ", then " << next);
            copy_folder(before.path, player.folder.path);
            killed = killed_at(step, [&] { (void)player.act(action); });
            const std::string library = text_in(player.library_file);
            // A library is whole or absent, never half written; only a repair may still find the
            // player's version in place. doctest cannot take an expression with || apart, hence
            // the second pair of parentheses.
            CHECK((library == player.library || (is_repair && library == mine) || !exists(player.library_file)));
            // This fixes the order of the steps: the library has to arrive before the payload and
            // leave after it.
            CHECK((!exists(player.payload_file) || exists(player.library_file)));
            // An update takes nothing of the player's away that the repair had not recorded.
            if (is_repair && player.act("update") != "") CHECK(text_in(player.library_file) == mine);
            CHECK(player.act(next) == "");
            CHECK((is_installed ? player.is_installed() : player.is_gone()));
            // Wherever the kill came, both of the player's files must end up in the state folder
            // under their own numbers, and neither may be dropped by the second repair.
            if (is_repair) CHECK((player.has_retired("retired-0", mine) && player.has_retired("retired-1", mine)));
        }
        // The loop must have stopped at step 20 or later, so at least 19 different moments were
        // tried in each round.
        CHECK(step > 20);
    }
}

TEST_CASE("changes stop before what they keep is more than anybody would look through") {
    Player player;
    REQUIRE(player.act("subscribe") == "");
    // Counts what lies directly in the state folder. The loop below names each file after the
    // count so far, so the last one, which makes 32, is called "31".
    const auto entries = [&] { return std::ranges::distance(std::filesystem::directory_iterator(player.state)); };
    while (entries() < 32) write_text(player.state / std::to_string(entries()), "");
    CHECK(player.act("unsubscribe") ==
          "Native mod recovery history is full. Keep a copy and review it before another change.");
    CHECK(player.is_installed());
    // The refused action left nothing new behind and cleared nothing away.
    CHECK(entries() == 32);
    // One place is enough for the removal to go ahead.
    std::filesystem::remove(player.state / "31");
    CHECK(player.act("unsubscribe") == "");
}

TEST_CASE("a receipt is believed only if it names a possible change") {
    Player player;
    REQUIRE(player.act("subscribe") == "");
    // The receipt of a finished install, where pending is null; the cases below each alter this
    // one text.
    const std::string good = text_in(player.state / "receipt.json");
    const std::string unreadable = "Local data could not be read. Keep a copy before repairing it.";
    const auto with = [&](std::string text) {
        write_text(player.state / "receipt.json", text);
        return player.act("update");
    };
    // The part must occur in the receipt exactly as spelled, spaces included, because replace
    // throws when find comes back with nothing.
    const auto replaced = [&](std::string_view part, std::string_view other) {
        std::string text = good;
        return with(text.replace(text.find(part), part.size(), other));
    };
    // Makes the receipt claim that a change with this id was cut off in this phase, so the update
    // would have to go on with it.
    const auto pending = [&](std::string_view id, int phase) {
        return replaced(R"("pending": null)", fmt::format(
            R"("pending": {{"id": "{}", "phase": {}, "next": null, "retiring": [null, null]}})", id, phase));
    };
    CHECK(replaced(R"("pending")", R"("more": 1, "pending")") == unreadable);
    // An id that could be read but is not in the expected form counts as a conflict. The second
    // one would lead out of the state folder if it became part of a path.
    CHECK(pending("00000000-0000-4000-8000-00000000000A", 0) == native_files_conflict);
    CHECK(pending("../../../../../../../../../../../../", 0) == native_files_conflict);
    CHECK(pending("00000000-0000-4000-8000-000000000000", 5) == native_files_conflict);
    // Phase 5 can be read but is no possible phase; 256 does not fit into eight bits and already
    // fails while reading, hence the other message.
    CHECK(pending("00000000-0000-4000-8000-000000000000", 256) == unreadable);
    // Blanks after the end keep the JSON valid, so only the length can be the reason.
    CHECK(with(good + std::string(16'385, ' ')) == "The local data file exceeds its size limit.");
    CHECK(player.is_installed());
    // The refused receipts did no lasting damage: with the original text back, the update works
    // again.
    CHECK(with(good) == "");
}
