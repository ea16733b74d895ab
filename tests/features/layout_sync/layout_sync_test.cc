/*
 * Runs library sync between simulated computers and a local HTTP service that stands in for the
 * account. A Cloud scripts the replies and passes reads and uploads to a stored layout; each
 * Computer has its own profile, client and lock, and turns a sync run into a short string such as
 * "on + !". A choice of side needs the stamp from a preceding inspect, while "auto" goes without
 * one. The cases then change either side, lose answers, damage the record or falsify replies, and
 * check that the layout is replaced just where it may be.
 */
#include "layout_sync/layout_sync.h"
#include "account/session.h"
#include "base/digest.h"
#include "base/text.h"
#include "json/read.h"
#include "layout_sync/layout_backup.h"
#include "preferences/document.h"
#include "preferences/layout.h"
#include "store/state_files.h"
#include "support/local_service.h"
#include "support/profile.h"
#include "support/spelled.h"
#include "support/synced_layouts.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace layout_sync;
using namespace preferences;
using support::Asked, support::Reply;

namespace {

const std::string account_key(32, 'b');

// The account's copy, behind the real exchange.
struct Cloud : TemporaryFolder, support::LocalService {
    support::SyncedLayouts layouts{path / "layouts.json"};
    json::Object account{{"accountKey", account_key}, {"librarySyncEnabled", true}, {"profile", json::Object()}};
    std::function<void()> meanwhile = [] {};                  // happens while the next request is under way
    bool loses_answer = false;                                // to the next upload

    Cloud() : LocalService({path}) {
        script("GET /api/hub/snapshot",
               [this](const Asked&) { return Reply{200, json::compact(json::Value(account))}; });
        // A read carries its key in the request's fields, an upload in its body; both become one
        // JSON value here, so that reply can serve either.
        script("GET /api/hub/library-preferences", [this](const Asked& asked) {
            return reply(json::Object{{"accountKey", asked.field("accountKey")}});
        });
        script("POST /api/hub/library-preferences",
               [this](const Asked& asked) { return reply(json::read<json::Value>(asked.body).value()); });
    }
    Reply reply(const json::Value& data) {
        // The hook is taken out before it runs, so it happens once and may itself install the next
        // one.
        std::exchange(meanwhile, [] {})();
        auto answer = layouts.answer(data, account_key);
        // The answer was worked out by now, so a lost one means that the upload was handled but
        // the computer hears 502. A read has no action and leaves the flag set for the upload
        // after it.
        if (data.find("action") && std::exchange(loses_answer, false)) return {502, ""};
        if (answer) return {200, json::compact(*answer)};
        return {409, fmt::format(R"({{"code":"{}","error":"{}"}})", answer.error().code, answer.error().text)};
    }
    // A computer that nobody else is.
    void change(std::string view) {
        // Sends back the layout and stamp just read with a new view, so the upload builds on the
        // current revision and is accepted.
        auto now =
            std::get<json::Object>(layouts.answer(json::Object{{"accountKey", account_key}}, account_key).value());
        auto layout = std::get<json::Object>(now["layout"]);
        layout["view"] = std::move(view);
        now["layout"] = std::move(layout);
        now["action"] = "sync";
        REQUIRE(layouts.answer(now, account_key));
    }
};

// Computers share nothing but the cloud, which is held by reference and so has to outlive them.
struct Computer : Profile {
    Cloud& cloud;
    net::Client client{cloud.endpoints()};
    SyncLock sync;

    explicit Computer(Cloud& cloud) : cloud(cloud) {
        change([](auto& next) { next.settings.offline = false; });
    }
    void change(auto&& edit) { REQUIRE((*store.lock())->preferences->change(edit)); }
    void add_collection(const char* id, const char* game) {
        change([&](PreferencesDocument& next) {
            next.collections.push_back({.id = id, .name = id, .color = "mint"});
            next.games[game].collections.push_back(id);
        });
    }
    std::string collections() {
        const Layout layout = build_portable_layout((*store.lock())->preferences->document()).value();
        std::string all;
        for (auto& one : layout.collections)
            all += fmt::format("{}{}({})", all.empty() ? "" : " ", one.id, fmt::join(one.games, " "));
        return all;
    }
    SyncStatus last;
    // The state, with "+" while sync is on and "!" when the layout was replaced; or the refusal.
    std::string operator()(const char* action, const std::optional<Stamp>& expected = {}) {
        auto status = run_library_sync(store, client, sync, spelled<SyncAction>(action), expected);
        if (!status) return status.error().text;
        last = *status;
        return std::string(json::names<SyncState>[std::size_t(last.state)].text) + (last.active ? " +" : "") +
               (last.refreshed ? " !" : "");
    }
    // The inspect is what puts a current stamp into last; an action with an older one is answered
    // by "changed".
    std::string choose(const char* action) {
        (*this)("inspect");
        return (*this)(action, last.stamp);
    }
    bool needs_review() { return read_sync_record(**store.lock())->needs_review; }
    void use_other_account() { ++(*store.lock())->sessions->identity; }
};

}

TEST_CASE("a collection made on one computer appears on the other") {
    Cloud cloud;
    Computer one(cloud), other(cloud);
    one.add_collection("evening", "zelda64");
    // With sync off, "auto" stops before any request, as the empty list of requests shows.
    CHECK(one("auto") == "off");
    CHECK(cloud.asked().empty());
    CHECK(one("inspect") == "off");
    CHECK_FALSE(one.last.has_cloud_layout);
    // Both are refused: the first comes without a stamp, the second has one but there is no cloud
    // layout to take.
    CHECK(one("use-device") == "changed");
    CHECK(one.choose("use-cloud") == "changed");
    CHECK(one.choose("use-device") == "on +");
    CHECK(one("auto") == "on +");

    CHECK(other.choose("use-cloud") == "on + !");
    CHECK(other.collections() == "evening(zelda64)");
    other.add_collection("winter", "openmw");
    CHECK(other("auto") == "on +");
    CHECK(one("auto") == "on + !");
    CHECK(one.collections() == "evening(zelda64) winter(openmw)");
    CHECK(one("auto") == "on +");
    CHECK(one("pause") == "off");
    CHECK(one("auto") == "off");
}

TEST_CASE("where both sides changed, nothing is replaced before the player chooses") {
    Cloud cloud;
    Computer one(cloud), other(cloud);
    one.add_collection("evening", "zelda64");
    REQUIRE(one.choose("use-device") == "on +");
    REQUIRE(other.choose("use-cloud") == "on + !");
    one.add_collection("spring", "openmw");
    other.add_collection("winter", "openmw");
    CHECK(one("auto") == "on +");
    // Copied by value, since later runs overwrite last. This stamp is from before the first
    // computer's upload of "spring".
    const Stamp outdated = *other.last.stamp;
    // The conflict has to outlast repeated runs: a second "auto" may not settle it by itself.
    for (int i = 0; i < 2; ++i) CHECK(other("auto") == "conflict +");
    CHECK(other("inspect") == "conflict +");
    CHECK(other.collections() == "evening(zelda64) winter(openmw)");
    CHECK(other("use-device", outdated) == "changed +");
    CHECK(other.choose("use-device") == "on +");
    CHECK(one("auto") == "on + !");
    CHECK(one.collections() == other.collections());

}

TEST_CASE("what changes while the library is on its way to the account goes there next") {
    Cloud cloud;
    Computer one(cloud), other(cloud);
    REQUIRE(one.choose("use-device") == "on +");
    one.add_collection("spring", "openmw");
    // The first request, the read, installs the inner function, and the next one runs it. "late"
    // is thus added when the layout being sent has already been built without it.
    cloud.meanwhile = [&] { cloud.meanwhile = [&] { one.add_collection("late", "openmw"); }; };
    SUBCASE("with an answer") { CHECK(one("auto") == "on +"); }
    SUBCASE("without one") {
        cloud.loses_answer = true;
        CHECK_FALSE(one("auto").starts_with("on"));
    }
    CHECK(one("auto") == "on +");
    CHECK(other.choose("use-cloud") == "on + !");
    CHECK(other.collections() == "spring(openmw) late(openmw)");

    // A change that was taken back is one too.
    one.add_collection("autumn", "openmw");
    cloud.loses_answer = true;
    CHECK_FALSE(one("auto").starts_with("on"));
    // The account holds "autumn" although the upload seemed to fail, so removing it here is a
    // change that has to be sent as well. pop_back fits because add_collection appends to both
    // lists.
    one.change([](auto& next) {
        next.collections.pop_back();
        next.games["openmw"].collections.pop_back();
    });
    CHECK(one("auto") == "on +");
    CHECK(one.collections() == other.collections());
}

TEST_CASE("an upload whose answer was lost is no other computer's change") {
    Cloud cloud;
    Computer one(cloud);
    REQUIRE(one.choose("use-device") == "on +");
    one.add_collection("evening", "zelda64");
    cloud.loses_answer = true;
    CHECK_FALSE(one("auto").starts_with("on"));
    // The account's revision has moved on, but its layout is the one sent from here, so this must
    // not end as a conflict.
    CHECK(one("auto") == "on +");
    CHECK(one("auto") == "on +");
    CHECK(one.collections() == "evening(zelda64)");
}

TEST_CASE("a restored backup waits for the player's choice while sync is on") {
    Cloud cloud;
    Computer one(cloud);
    one.add_collection("evening", "zelda64");
    const auto path = one.folder / "layout.json";
    REQUIRE(export_layout_backup(one.store, path));
    const auto restore = [&] {
        const auto seen = preview_layout_backup(one.store, path).value();
        auto restored = restore_layout_backup(one.store, one.sync, seen.layout, seen.expected);
        return restored ? "" : restored.error().text;
    };
    CHECK(restore() == "");
    CHECK_FALSE(one.needs_review());
    REQUIRE(one.choose("use-device") == "on +");
    {
        // Holding the lock's turn makes this computer look busy; neither a restore nor a pause may
        // go ahead until the block ends.
        const auto turn = one.sync.take();
        CHECK(restore() == "Library sync is already running. Try again shortly.");
        CHECK(one("pause") == "Library sync is already running. Try again shortly.");
    }
    // The count goes up at create steps only, as the && stops short for others. The first file is
    // made and the second fails, after which no review mark may be left behind.
    files::interfere([&, writes = 0](files::Step step, const files::Path&) mutable {
        return step == files::Step::create && ++writes == 2 ? std::make_error_code(std::errc::no_space_on_device)
                                                            : files::Failure();
    });
    CHECK(restore() == "Could not save local data.");
    files::interfere(nullptr);
    CHECK_FALSE(one.needs_review());
    CHECK(restore() == "");
    // The backup equals what the account has, so the review mark and not a difference in layout
    // causes this conflict.
    CHECK(one("auto") == "conflict +");
}

TEST_CASE("an account that cannot or may not sync changes nothing") {
    Cloud cloud;
    Computer one(cloud);
    one.add_collection("evening", "zelda64");
    one.states.add(one.client, one.sync);
    CHECK(ask(one.states, "library_sync_control", R"({"action": "Auto"})") == "! Unknown library sync action.");
    // The faults pile up, each answered ahead of those before it: the flag is looked at before the
    // key, the key before the profile.
    cloud.account["profile"] = nullptr;
    CHECK(one("inspect") == "Set up a Tolvu profile before syncing your library.");
    cloud.account["accountKey"] = std::string(32, 'B');
    CHECK(one("inspect") == "A connected Tolvu profile is required.");
    cloud.account["librarySyncEnabled"] = "true";
    CHECK(one("inspect") == "unavailable");
    cloud.account = {{"accountKey", account_key}, {"librarySyncEnabled", true}, {"profile", json::Object()}};
    REQUIRE(one.choose("use-device") == "on +");

    cloud.change("list");
    // The identity changes while the answer is on its way, so the layout fetched for the earlier
    // one is not applied; the next run fetches it.
    cloud.meanwhile = [&] { one.use_other_account(); };
    CHECK(one("auto") == "signed-out");
    CHECK(one("auto") == "on + !");                           // the record is that of the account's key
    one.change([](auto& next) { next.settings.offline = true; });
    CHECK(one("auto") == "offline +");
    CHECK(one("pause") == "off");
    CHECK(one("inspect") == "offline");
    one.change([](auto& next) { next.settings.offline = false; });
    (*one.store.lock())->sessions->account.reset();
    CHECK(one("inspect") == "signed-out");
}

TEST_CASE("a damaged record refuses with its code until sync is turned off, and then on again") {
    Cloud cloud;
    Computer one(cloud);
    REQUIRE(one.choose("use-device") == "on +");
    // A lone brace is no complete JSON. Inspect and go_on refuse to work from such a record, while
    // pause gets past it and lets sync be set up again.
    write_text(one.folder / store::library_sync_file.name, "{");
    for (auto action : {SyncAction::inspect, SyncAction::go_on})
        CHECK(run_library_sync(one.store, one.client, one.sync, action).error().code == "no_sync_record");
    CHECK(one("pause") == "off");
    CHECK(one.choose("use-cloud") == "on +");
}

TEST_CASE("a service that is silent, lies or starts anew never changes the layout") {
    Cloud cloud;
    Computer one(cloud);
    one.add_collection("evening", "zelda64");
    REQUIRE(one.choose("use-device") == "on +");
    const auto before = read_sync_record(**one.store.lock())->active.value();
    const std::string unreadable = "Tolvu returned an unreadable library layout.",
                      other = "Tolvu returned a library layout for a different account or revision.";
    // Each lie starts as a believable next revision with all collections removed and is then
    // altered in one point. Were it accepted, "evening" would vanish from the computer.
    const auto answer = [&](auto&& edit) {
        CloudLayout lie = before;
        ++lie.stamp.revision;
        lie.layout->collections.clear();
        edit(lie);
        cloud.script("GET /api/hub/library-preferences", {200, json::compact(lie)});
        return one("auto");
    };
    CHECK(answer([](auto& lie) { lie.stamp.account_key = std::string(32, 'c'); }) == other);
    CHECK(answer([](auto& lie) { lie.stamp.generation.reset(); }) == other);
    CHECK(answer([](auto& lie) { lie.stamp.revision = 0; }) == other);
    // This is the agreed revision again, but with other contents.
    CHECK(answer([](auto& lie) { --lie.stamp.revision; }) == other);
    CHECK(answer([](auto& lie) { lie.layout->view = "sideways"; }) == "Unsupported display preference.");
    for (auto* body : {"{}", "null", R"({"accountKey":"b","revision":-1})"}) {
        cloud.script("GET /api/hub/library-preferences", {200, body});
        CHECK(one("auto") == unreadable);
    }
    cloud.script("GET /api/hub/library-preferences", {.fault = Reply::Fault::hangs_up});
    CHECK(one("auto").starts_with("The community service could not confirm this request."));
    CHECK(one.collections() == "evening(zelda64)");
    CHECK(read_sync_record(**one.store.lock())->active == before);

    // A new generation is no error: sync is turned off and the local layout kept.
    CHECK(answer([](auto& lie) { lie.stamp.generation = Uuid::random(); }) == "cleared");
    CHECK(one("auto") == "off");
    CHECK(one.collections() == "evening(zelda64)");
}

TEST_CASE("a large layout names each game once") {
    Cloud cloud;
    Computer one(cloud);
    Layout layout{"grid", "title", "comfortable", {}, {}};
    // 40 collections of 400 games make 16'000 entries of 80 characters, 1'280'000 in all, whereas
    // the 400 different names take 32'000. The limit of 200'000 below can hold only if a name is
    // not repeated per collection.
    for (int i = 0; i < 40; ++i) {
        layout.collections.push_back({.id = fmt::format("c{}", i), .name = "C", .color = "mint"});
        for (int game = 0; game < 400; ++game)
            layout.collections.back().games.push_back(fmt::format("{:0>80}", game));
    }
    const auto caller = account::community_caller(one.store).value();
    service::PageCall call{one.client, one.store, caller};
    // Revision 0 without generation or layout stands for an account that has nothing yet. Sending
    // the same layout again still makes a new revision.
    const auto first = push_cloud_layout(call, {{account_key, 0, {}}, {}}, layout).value();
    CHECK(first.layout == layout);
    CHECK(push_cloud_layout(call, first, layout)->stamp.revision == 2);
    const auto sent = cloud.asked("POST /api/hub/library-preferences").back().body;
    CHECK(sent.size() < 200'000);
}

TEST_CASE("a shared collection opens when this computer shows it as the account has it") {
    Cloud cloud;
    Computer one(cloud);
    one.add_collection("evening", "zelda64");
    const auto open = [&](std::string id = "evening", std::string key = account_key) {
        // The request names the collection together with a digest over account key and id, so it
        // fits one account only.
        auto shown = verify_collection_handoff(
            one.store, one.client, {id, sha256_hex("tolvu-library-collection-v1:" + key + ":" + id)});
        return shown ? *shown ? "yes" : "no" : shown.error().text;
    };
    const std::string unavailable = "This saved collection is unavailable for the connected Tolvu account.";
    CHECK(open() == "no");
    REQUIRE(one.choose("use-device") == "on +");
    CHECK(open() == "yes");
    CHECK(open("winter") == unavailable);
    CHECK(open("Evening") == unavailable);
    CHECK(open("evening", std::string(32, 'c')) == unavailable);
    // The collection now has a game here that the account's copy lacks.
    one.change([](auto& next) { next.games["openmw"].collections = {"evening"}; });
    CHECK(open() == "no");
    one.change([](auto& next) { next.settings.offline = true; });
    CHECK(open() == "Connect your Tolvu account to open synced collections.");
}
