/*
 * Installs, updates, restores and removes packs through the launcher's commands, against a
 * scripted service and real folders on the disk. `Home` joins the launcher, the service and the
 * network client; `install` and `unsubscribe` act for the player, while `look` runs one pass of
 * the background worker. The tests script the store's replies, move the clocks ahead to make a
 * pass due, and compare the answer, the subscription, the requests and the pack in the mods
 * folder. Where two sides act at once, a thread runs one of them and is joined before its answer
 * is read.
 */
#include "downloads/queue.h"
#include "files/guards.h"
#include "sails.h"
#include "self_update/blockers.h"
#include "support/brief_work.h"
#include "support/killed.h"
#include "support/soon.h"
#include "workshop/download.h"
#include "workshop/pack_removal.h"
#include "workshop/subscriptions.h"
#include "workshop/worker.h"
#include <thread>

using namespace mod_folder;
using namespace workshop;
using support::Reply;

namespace {

// The bases are built before the members, so `service` exists when `client` asks for its
// endpoints, and the client is gone before the service on the way out.
struct Home : Sailor, Sails {
    net::Client client{service.endpoints()};
    Reports reports;
    Rests rests;

    Home() { states.add(client, reports); }
    std::string install(const Pack& pack, std::string_view more = "") {
        return ask("install_workshop_pack", fmt::format(R"(,"publicationId":"{}"{})", pack.publication_id, more));
    }
    std::string unsubscribe() { return ask("unsubscribe_workshop_pack"); }
    // `more` goes right behind the listing inside the object, so it has to be empty or begin with
    // a comma. The answer is JSON, or a text that starts with "! " for a refusal.
    std::string ask(std::string_view command, std::string_view more = "") {
        return (*this)(command, fmt::format(R"({{"listingId":"{}"{}}})", listing, more));
    }
    // Gives an empty view when nothing is followed, so the tests take an empty `listing_id` for
    // "no subscription". Otherwise it shows the first entry, which is enough as long as one
    // listing is used.
    SubscriptionView subscription() const {
        auto all = list_subscriptions({folder.path}).value();
        return all.empty() ? SubscriptionView() : all.front();
    }
    // Counts the links asked for, not the fetches from the store.
    std::size_t downloads() const { return service.asked("POST /api/marketplace/workshop-download").size(); }
    // How often the service was asked what there is: it hears of finished downloads when it suits them.
    std::size_t checks() const { return service.asked("GET /api/marketplace/workshop-subscription").size(); }
    // What the store of packages answers from now on.
    void store_answers(const Pack& pack, Reply reply) { service.script("GET " + address(pack), std::move(reply)); }
    bool is_asked(const std::string& request) const { return soon([&] { return !service.asked(request).empty(); }); }
    // A failed download is no failure of the pass: `look` succeeds and the subscription's status
    // tells of it. The pass itself fails when it cannot write down how it went.
    Result<> look() { return workshop_worker_pass(store, client, reports, rests, {}); }
};

constexpr char unfinished[] = "! The Workshop change could not finish. Close anything using the pack and retry.";

}

TEST_CASE("the player follows a pack, gets its next version by itself, goes back to the one before, and leaves") {
    Home home;
    const std::string first = Sails::archive("striped"), second = Sails::archive("plain");
    const Pack one = home.publish(1, first);
    REQUIRE(home.install(one, R"(,"listingTitle":"Sails")") == json::compact(one));
    CHECK(pack_in(home.mods) == first);
    CHECK(home.subscription().status == Status::installed);
    // The report of a finished download may come after the install's answer, so the test waits for
    // it.
    CHECK(home.is_asked("POST /api/marketplace/workshop-download-complete"));
    CHECK(home.install(one) == json::compact(one));
    CHECK(home.downloads() == 1);

    const Pack two = home.publish(2, second);
    const auto asked_before = home.service.asked().size();
    REQUIRE(home.look());
    CHECK(home.service.asked().size() == asked_before);       // nothing is due
    {
        // 31 minutes are enough to make the next check due. The clocks are ahead only within this
        // block, so the later steps run at the usual time.
        ClocksAhead later(std::chrono::minutes(31));
        REQUIRE(home.look());
    }
    CHECK(pack_in(home.mods) == second);
    CHECK(home.subscription().current == two);

    // Names the version that is left, beside the one that is wanted. Going back sets the hold,
    // without which the next due pass would bring version two again.
    const auto restoring = fmt::format(R"(,"restoreFromPublicationId":"{}")", two.publication_id);
    REQUIRE(home.install(one, restoring) == json::compact(one));
    CHECK(pack_in(home.mods) == first);
    CHECK(home.subscription().version_held);
    {
        ClocksAhead later(std::chrono::minutes(31));
        REQUIRE(home.look());
    }
    CHECK(pack_in(home.mods) == first);
    CHECK(home.install(two).contains("holding the installed Workshop version"));
    // A repair brings back the held version, not the newest, and the hold outlasts it.
    write_text(home.mods / fmt::format("tolvu-{}.rtz", Sails::listing), "damaged");
    CHECK(home.install(one, R"(,"repair":true)") == json::compact(one));
    CHECK(pack_in(home.mods) == first);
    CHECK(home.subscription().version_held);

    CHECK(home.unsubscribe() == R"("removed")");
    CHECK(home.unsubscribe() == R"("alreadyAbsent")");
    CHECK(pack_in(home.mods).empty());
    CHECK(home.subscription().listing_id.empty());
}

TEST_CASE("a download goes on where it broke off") {
    Home home;
    const std::string content = Sails::archive("striped");
    const Pack pack = home.publish(1, content);
    home.store_answers(pack, {.body = content, .fault = Reply::Fault::cut_off});
    CHECK(home.install(pack) == unfinished);                  // also with the fresh link that it asked for
    // Both the first link and the fresh one break off, hence two requests before the install gives
    // up.
    CHECK(home.downloads() == 2);
    CHECK(home.subscription().status == Status::retry);
    CHECK(pack_in(home.mods).empty());

    home.service.unscript("GET " + home.address(pack));
    CHECK(home.install(pack) == json::compact(pack));
    CHECK(pack_in(home.mods) == content);
    const auto ranged = home.service.asked("GET " + home.address(pack)).back();
    CHECK(ranged.header("range").starts_with("bytes="));
    // If-Range ties the rest to the archive whose first part is on the disk: a store that has
    // something else by then sends it whole, not a tail that does not fit.
    CHECK(ranged.header("if-range") == "\"" + pack.archive_sha256 + "\"");
}

TEST_CASE("the player stops a download of which nothing comes, and can have the pack later") {
    Home home;
    const Pack pack = home.publish(1, Sails::archive("striped"));
    home.store_answers(pack, {.fault = Reply::Fault::silent});
    {
        // The button waits until the fetch has begun, so that the stop meets a download under way.
        // The thread is joined at the end of the block, so its checks are done before the counts
        // are read.
        const std::jthread button([&] {
            CHECK(home.is_asked("GET " + home.address(pack)));
            CHECK(home("end_operation", fmt::format(R"({{"name":"{}"}})", home.listing)) == "null");
        });
        CHECK(home.install(pack) == "! The Workshop install was interrupted.");
    }
    // A stop is not taken for a broken link, so no fresh one is asked for.
    CHECK(home.downloads() == 1);
    CHECK(home.subscription().status == Status::retry);
    home.service.unscript("GET " + home.address(pack));
    CHECK(home.install(pack) == json::compact(pack));
}

TEST_CASE("a pack that the player stops does not come, whatever the launcher is waiting for") {
    for (const int question : {1, 2}) {                       // before the download, and after it
        CAPTURE(question);
        Home home;
        const Pack pack = home.publish(1, Sails::archive("striped"));
        int asked = 0;
        home.service.script("GET /api/marketplace/workshop-subscription", [&](const support::Asked& about) {
            // Just the chosen question stays unanswered. The others get the usual reply, so that
            // the install can reach the second one after its download.
            if (++asked == question) return Reply{.fault = Reply::Fault::silent};
            return home.answer("workshop-subscription", about);
        });
        const std::jthread button([&] {
            CHECK(soon([&] { return home.checks() == std::size_t(question); }));
            CHECK(home("end_operation", fmt::format(R"({{"name":"{}"}})", home.listing)) == "null");
        });
        const auto start = std::chrono::steady_clock::now();
        CHECK(home.install(pack) == "! The Workshop install was interrupted.");
        // The limit tells a stop that breaks the wait from a wait that merely runs out.
        CHECK(std::chrono::steady_clock::now() - start < std::chrono::seconds(10));
        CHECK(pack_in(home.mods).empty());
    }
}

TEST_CASE("what the launcher gets by itself makes way for the player, and goes on later") {
    Home home;
    const Pack one = home.publish(1, Sails::archive("plain"));
    REQUIRE(home.install(one) == json::compact(one));
    const std::string content = Sails::archive("striped");
    const Pack two = home.publish(2, content);
    home.store_answers(two, {.body = content, .fault = Reply::Fault::stalls});
    // Lives to the end of the test, since the second pass below has to be due as well.
    const ClocksAhead later(std::chrono::minutes(31));
    {
        const std::jthread worker([&] { (void)home.look(); });
        // Waiting for the first bytes makes sure that a part has arrived, or the fetch at the end
        // would have no range to ask for.
        REQUIRE(soon([&] { return home.subscription().arrived_bytes.value_or(0) != 0; }));
        CHECK(home("workshop_load_order").starts_with(R"({"canUndo":)"));
        CHECK(home("workshop_subscriptions").contains(R"("changing":true)"));
        CHECK(!self_update::core_restart_blocker(**home.store.lock()));
        // This change by the player makes the stalled fetch give way, and the worker can be joined
        // at the end of the block. The status is then installed and not retry: giving way does not
        // count as a failure.
        CHECK(home.ask("set_workshop_version_hold",
                       fmt::format(R"(,"installedPublicationId":"{}","held":false)", one.publication_id)) == "null");
    }
    CHECK(home.subscription().status == Status::installed);
    CHECK(home.subscription().current == one);
    home.service.unscript("GET " + home.address(two));
    REQUIRE(home.look());
    CHECK(home.subscription().current == two);
    CHECK(home.service.asked("GET " + home.address(two)).back().header("range").starts_with("bytes="));
}

TEST_CASE("what the store sends in place of the reviewed archive never goes live") {
    Home home;
    const std::string content = Sails::archive("striped"), size = std::to_string(content.size());
    const Pack pack = home.publish(1, content);
    const char mismatch[] = "! The Workshop download did not match its reviewed size and SHA-256.",
               not_reviewed[] = "! Storage did not return the reviewed Workshop archive.";
    // The first body has the right size and fails by its digest alone. The next five are refused
    // for their length, encoding, range or status, and the redirect is not followed.
    const std::pair<Reply, const char*> cases[] = {
        {{.body = std::string(content.size(), 'x')}, mismatch},
        {{.body = content + "more"}, not_reviewed},
        {{.body = content, .headers = {{"Content-Encoding", "gzip"}}}, not_reviewed},
        {{.status = 206, .body = content, .headers = {{"Content-Range", "bytes 0-9/10"}}}, not_reviewed},
        {{.status = 302, .headers = {{"Location", "https://elsewhere.example/"}}}, not_reviewed},
        {{.status = 404}, not_reviewed},
        {{.fault = Reply::Fault::hangs_up}, "! Could not download the Workshop pack. Retry to request a fresh link."}};
    for (const auto& [reply, refusal] : cases) {
        CAPTURE(refusal);
        home.store_answers(pack, reply);
        CHECK(home.install(pack) == refusal);
        CHECK(pack_in(home.mods).empty());
    }
    home.service.unscript("GET " + home.address(pack));
    CHECK(home.install(pack) == json::compact(pack));
}

TEST_CASE("a followed pack that never comes as it was reviewed is not fetched again and again") {
    Home home;
    REQUIRE(home.install(home.publish(1, Sails::archive("plain"))).starts_with("{"));
    const std::string content = Sails::archive("striped");
    const Pack pack = home.publish(2, content);
    home.store_answers(pack, {.body = std::string(content.size(), 'x')});
    // Counts the links that one pass asks for. Each wait starts from the present and not from the
    // wait before: the pass at 37 minutes comes six minutes after the one at 31.
    const auto fetched_after = [&](std::chrono::minutes wait) {
        const ClocksAhead later(wait);
        const auto before = home.downloads();
        REQUIRE(home.look());
        CHECK(home.subscription().status == Status::retry);
        return home.downloads() - before;
    };
    CHECK(fetched_after(std::chrono::minutes(31)) == 1);
    const auto checks = home.checks();
    CHECK(fetched_after(std::chrono::minutes(37)) == 0);
    CHECK(home.checks() == checks + 1);                       // something else may be offered
    CHECK(home.install(pack).starts_with("! The Workshop download did not match"));
    CHECK(fetched_after(std::chrono::hours(25)) == 1);

    const Pack asked_for = home.publish(3, Sails::archive("dotted"));
    home.store_answers(asked_for, {.body = std::string(asked_for.archive_bytes, 'x')});
    CHECK(home.install(asked_for).starts_with("! The Workshop download did not match"));
    CHECK(fetched_after(std::chrono::minutes(31)) == 0);      // whoever asked for it

    // Has the same bytes as version 2 but is a publication of its own, so the refusals of 2 and 3
    // do not hold it back.
    const Pack next = home.publish(4, content);
    const ClocksAhead later(std::chrono::hours(26));
    REQUIRE(home.look());
    CHECK(home.subscription().current == next);
}

TEST_CASE("a pack's download whose first part was damaged on this computer begins anew") {
    Home home;
    REQUIRE(home.install(home.publish(1, Sails::archive("plain"))).starts_with("{"));
    const std::string content = Sails::archive("striped");
    const Pack pack = home.publish(2, content);
    home.store_answers(pack, {.body = content, .fault = Reply::Fault::cut_off});
    const auto look_after = [&](std::chrono::minutes wait) {
        const ClocksAhead later(wait);
        REQUIRE(home.look());
    };
    look_after(std::chrono::minutes(31));
    const auto incoming = home.mods / ".tolvu-workshop-v1" / home.listing / "incoming.part";
    // The same number of zeros keeps the size right, so the size alone does not give the damage
    // away. The next pass still has to end with the whole pack, not with another failure.
    write_text(incoming, std::string(text_in(incoming).size(), '\0'));           // as a power cut leaves it
    home.service.unscript("GET " + home.address(pack));
    look_after(std::chrono::minutes(37));
    CHECK(home.subscription().current == pack);
    CHECK(pack_in(home.mods) == content);
}

TEST_CASE("nothing is downloaded while the player's settings pause it, and he is told") {
    Home home;
    const Pack pack = home.publish(1, Sails::archive("striped"));
    home.set_offline(true);
    CHECK(home.install(pack) == "! Workshop downloads are paused by your launcher settings.");
    // The lock file is not there, so the refusal comes before the list of subscriptions is
    // touched.
    CHECK(!std::filesystem::exists(home.folder / "workshop-subscriptions-v1.lock"));
    home.set_offline(false);

    // The setting changes while the archive is being asked for. The reply is whole and right, and
    // still must not go live.
    home.service.script("GET " + home.address(pack), [&](const support::Asked&) {
        home.set_offline(true);
        return Reply{.body = Sails::archive("striped")};
    });
    CHECK(home.install(pack) == unfinished);
    CHECK(home.subscription().status == Status::downloads_paused);
    const auto asked = home.service.asked().size();
    {
        ClocksAhead later(std::chrono::minutes(31));
        REQUIRE(home.look());
    }
    CHECK(home.service.asked().size() == asked);
}

TEST_CASE("a pack's download makes way for an install of the game, which copies its folder, and goes on later") {
    Home home;
    const std::string content = Sails::archive("striped");
    const Pack pack = home.publish(1, content);
    // Replaces the queue by this one job, so each call moves the same job on to its next state.
    const auto set_job = [&](downloads::Status status) {
        (*home.store.lock())->downloads->stored.touch([&](auto& queue) {
            queue.jobs = {{.id = "download-1", .game_id = "zelda64", .status = status}};
        });
    };
    home.store_answers(pack, {.body = content, .pace = 4'000});
    std::string answer;
    std::thread installing([&] { answer = home.install(pack); });
    REQUIRE(soon([&] { return home.subscription().arrived_bytes.value_or(0) != 0; }));
    set_job(downloads::Status::downloading);
    // Needs a download under way, since it reads `arrived_bytes` unchecked, and waits for the
    // number to change. It follows each event that must not stop the pack.
    const auto receive_more = [&] {
        const auto arrived = *home.subscription().arrived_bytes;
        REQUIRE(soon([&] { return home.subscription().arrived_bytes != arrived; }));
    };
    receive_more();
    {   // a mod goes live meanwhile
        using storage::BusyGame;
        const BusyGame moment(home.store, **home.store.lock(), "zelda64", {}, BusyGame::Takes::a_moment);
        receive_more();
    }
    set_job(downloads::Status::extracting);
    installing.join();
    CHECK(answer == unfinished);
    CHECK(home.subscription().status == Status::game_busy);
    CHECK(home.subscription().arrived_bytes < content.size());

    set_job(downloads::Status::complete);
    home.service.unscript("GET " + home.address(pack));
    CHECK(home.install(pack) == json::compact(pack));
    CHECK(home.service.asked("GET " + home.address(pack)).back().header("range").starts_with("bytes="));
}

TEST_CASE("a pack that comes or leaves waits for a mod that goes live") {
    Home home;
    const Pack pack = home.publish(1, Sails::archive("striped"));
    {
        // The answer is the pack and no error, so the install waits for the game to be free. The
        // pass and the unsubscribe below have to do the same.
        const BriefWork mod(home.store, "zelda64");
        CHECK(home.install(pack) == json::compact(pack));
    }
    const Pack next = home.publish(2, Sails::archive("plain"));
    {
        const ClocksAhead later(std::chrono::minutes(31));
        const BriefWork mod(home.store, "zelda64");
        REQUIRE(home.look());
    }
    CHECK(home.subscription().current == next);
    const BriefWork mod(home.store, "zelda64");
    CHECK(home.unsubscribe() == R"("removed")");
}

TEST_CASE("whoever waits for the game's mods does not keep the game from the one who has them") {
    Home home;
    const Pack pack = home.publish(1, Sails::archive("striped"));
    REQUIRE(home.install(pack) == json::compact(pack));
    std::string answer;
    std::thread leaving;
    {
        // The folder is held here while the other thread wants it. `removing` shows that the
        // decision is written down before the wait, and the 50 milliseconds let the thread get as
        // far as the lock.
        const auto folder = lock_activation(home.mods);       // a mod is about to go live
        leaving = std::thread([&] { answer = home.unsubscribe(); });
        REQUIRE(soon([&] { return home.subscription().removing; }));
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        using storage::BusyGame;
        const auto start = std::chrono::steady_clock::now();
        // Whoever has the folder needs the game next. If the waiting thread kept the game
        // meanwhile, the two would wait for each other.
        CHECK(BusyGame::begin(home.store, "zelda64", {}, BusyGame::Takes::a_moment));
        CHECK(std::chrono::steady_clock::now() - start < std::chrono::seconds(1));
    }
    leaving.join();
    CHECK(answer == R"("removed")");
}

TEST_CASE("a pack waits a minute for one who changes the game's mods") {
    Home home;
    const Pack pack = home.publish(1, Sails::archive("striped"));
    REQUIRE(home.install(pack) == json::compact(pack));
    {
        // The lock is kept throughout, so the unsubscribe gives up. Its wish is saved, though, and
        // the pass after 61 seconds fulfils it, once the block has let the folder go.
        const auto folder = lock_activation(home.mods);
        CHECK(home.unsubscribe() == "! Unsubscribe is saved and will retry. "
                                    "Another Workshop change is in progress. Retry shortly.");
    }
    CHECK(home.subscription().status == Status::game_busy);
    const ClocksAhead later(std::chrono::seconds(61));
    REQUIRE(home.look());
    CHECK(home.subscription().listing_id.empty());
}

TEST_CASE("packs go where the game goes, in the version with which the player stays") {
    Home home;
    const std::string first = Sails::archive("striped"), second = Sails::archive("plain");
    const Pack one = home.publish(1, first);
    REQUIRE(home.install(one) == json::compact(one));
    // `earlier` is copied with version one, `without` loses its mods, and `next` is copied later,
    // with version two. The copies therefore have to keep their places among the installs.
    const files::Path earlier = home.folder / "earlier", without = home.folder / "without", next = home.folder / "next";
    copy_folder(home.root, earlier);
    copy_folder(home.root, without);
    std::filesystem::remove_all(without / "mods");
    const Pack two = home.publish(2, second);
    REQUIRE(home.install(two) == json::compact(two));

    const auto go_to = [&](const files::Path& root) {
        home.play_from(root);
        return home("workshop_subscriptions");
    };
    copy_folder(home.root, next);                             // as a repair or an update does
    const auto downloads = home.downloads();
    // The copied pack is recognised, so the pass fetches nothing, and the recorded folder becomes
    // the one in `next`.
    CHECK(go_to(next).contains(R"("status":"installed")"));
    REQUIRE(home.look());
    CHECK(home.downloads() == downloads);
    CHECK(read_subscriptions(home.folder.path)->begin()->second.mods == next / "mods");
    for (const files::Path& root : {earlier, without}) {
        CHECK(go_to(root).contains(R"("status":"pending")"));
        REQUIRE(home.look());
        CHECK(pack_in(root / "mods") == second);
    }

    home.play_from(next);
    REQUIRE(home.install(one, fmt::format(R"(,"restoreFromPublicationId":"{}")", two.publication_id)) ==
            json::compact(one));
    for (const files::Path& root : {home.root, earlier}) {
        // `home.root` still has version two and `earlier` is emptied, so the held version one has
        // to replace a newer pack as well as fill an empty folder.
        if (root == earlier) std::filesystem::remove_all(root / "mods");
        CHECK(go_to(root).contains(R"("versionHeld":true)"));
        REQUIRE(home.look());
        CHECK(pack_in(root / "mods") == first);
        CHECK(home.subscription().version_held);
        const auto checks = home.checks();
        ClocksAhead later(std::chrono::minutes(31));
        REQUIRE(home.look());
        CHECK(home.checks() == checks);                       // it stays with that
    }
}

TEST_CASE("a pack leaves the versions that the game can go back to as well, whatever other mods lie there") {
    Home home;
    const Pack pack = home.publish(1, Sails::archive("striped"));
    REQUIRE(home.install(pack) == json::compact(pack));
    const files::Path next = home.folder / "next";
    copy_folder(home.root, next);
    // Written after the copy, so `next` does not have it. In the version being played an
    // unreadable mod would hold up the removal; an older version is cleared regardless.
    write_text(home.mods / "x.rtz", "cannot be read");
    const files::Path oldest = home.folder / "oldest", half = oldest / "mods/.tolvu-workshop-v1" / home.listing;
    std::filesystem::create_directories(oldest / "mods");
    {
        // This version has half a download and no finished pack, and leaving has to clear that
        // too. The slot goes out of scope before the unsubscribe.
        const auto slot = PackSlot::open(oldest / "mods", home.listing, "rtz").value();
        REQUIRE(slot.announce(pack));
        write_text(slot.incoming(), "half");
    }
    const auto version_in = [](const files::Path& root) {
        return library::InstalledVersion{.root = root, .executable = root / Sailor::game};
    };
    home.play_from(next);
    library::Entry entry = *(*home.store.lock())->library->find("zelda64");
    entry.now.managed = {version_in(next), {version_in(home.root), version_in(oldest)}};
    REQUIRE(library::put_library_entry(*(*home.store.lock())->library, entry));
    CHECK(home.unsubscribe() == R"("removed")");
    for (const files::Path& root : {next, home.root}) CHECK(pack_in(root / "mods").empty());
    CHECK(!std::filesystem::exists(half / "incoming.part"));
}

TEST_CASE("a pack that the player left leaves again when a copy of the game brings it back") {
    Home home;
    const Pack pack = home.publish(1, Sails::archive("striped"));
    REQUIRE(home.install(pack) == json::compact(pack));
    const files::Path backup = home.folder / "backup", other = home.folder / "other";
    for (const files::Path& copy : {backup, other}) copy_folder(home.root, copy);
    REQUIRE(home.unsubscribe() == R"("removed")");

    home.play_from(backup);
    REQUIRE(home.look());
    CHECK(pack_in(backup / "mods").empty());
    CHECK(home("workshop_subscriptions") == "[]");

    home.play_from(other);
    write_text(other / "mods/boats.nrm", "may require it");
    take_out_left_packs(home.store, "zelda64");               // as Play does
    CHECK(pack_in(other / "mods") == Sails::archive("striped"));
    CHECK(home.subscription().status == Status::removal_held);
    CHECK(home.subscription().conflict ==
          "Tolvu couldn’t check boats.nrm. Review that mod before retrying removal.");
    // Ends the pending removal. The pack that stayed in the folder is taken over, so the count
    // remains at the one download from the start.
    CHECK(home.ask("keep_workshop_subscription") == "null");
    REQUIRE(home.install(pack) == json::compact(pack));
    CHECK(home.downloads() == 1);
}

TEST_CASE("a pack that the player had left and wants again stays, even if his list of subscriptions is lost") {
    Home home;
    const Pack pack = home.publish(1, Sails::archive("striped"));
    REQUIRE(home.install(pack) == json::compact(pack));
    REQUIRE(home.unsubscribe() == R"("removed")");
    REQUIRE(home.install(pack) == json::compact(pack));
    // With the list gone, a record of the leaving could still count if one were left. Installing
    // again must have withdrawn it, or the pass would take the pack out.
    write_text(home.folder / "workshop-subscriptions-v1.json", "{}");
    REQUIRE(home.look());
    CHECK(pack_in(home.mods) == Sails::archive("striped"));
}

TEST_CASE("a full disk gets back what a pack took of it, and lets the pack go") {
    Home home;
    const Pack sails = home.publish(1, Sails::archive("striped"));
    const auto full = std::make_error_code(std::errc::no_space_on_device);
    const auto incoming = home.mods / ".tolvu-workshop-v1" / home.listing / "incoming.part";
    for (const auto step : {files::Step::write, files::Step::flush}) {
        // Fails the chosen step for this path alone, so other files can still be written. What
        // arrived is deleted to free the space and not kept for a later resume.
        files::interfere([&](files::Step now, const files::Path& path) {
            return now == step && path == incoming ? full : files::Failure();
        });
        CHECK(home.install(sails) == unfinished);
        CHECK(!std::filesystem::exists(incoming));
    }
    files::interfere([&](files::Step now, const files::Path& path) {          // the game alone on the full disk
        return now == files::Step::write && files::path_inside(home.mods, path) ? full : files::Failure();
    });
    // Succeeds although no write inside the game's mods folder does, so leaving must not depend on
    // one.
    CHECK(home.unsubscribe() == R"("alreadyAbsent")");
    files::interfere({});
    REQUIRE(home.install(sails) == json::compact(sails));

    const files::Path pack = home.mods / fmt::format("tolvu-{}.rtz", home.listing);
    // Writes fail from the moment the pack is live until it is gone.
    files::interfere([&](files::Step now, const files::Path&) {
        return now == files::Step::write && std::filesystem::exists(pack) ? full : files::Failure();
    });
    {
        ClocksAhead later(std::chrono::minutes(31));
        CHECK(!home.look());                                  // cannot write down how it went
        const auto before = home.checks();
        REQUIRE(home.look());
        CHECK(home.checks() == before);
    }
    // The hook still refuses every write while the pack exists, so the removal has to delete it
    // before it needs to write; after that the writes succeed again.
    CHECK(home.unsubscribe() == R"("removed")");
    files::interfere({});
    CHECK(pack_in(home.mods).empty());
    CHECK(home.subscription().listing_id.empty());
}

TEST_CASE("a pack that the player changed is replaced only when he has it repaired") {
    Home home;
    const std::string content = Sails::archive("striped");
    const Pack pack = home.publish(1, content);
    REQUIRE(home.install(pack) == json::compact(pack));
    write_text(home.mods / fmt::format("tolvu-{}.rtz", Sails::listing), "my own");
    // Changed bytes are taken for the player's own, so a plain install refuses and `repair` is
    // needed to overwrite them.
    CHECK(home.install(pack) == "! " + std::string(files_conflict));
    CHECK(pack_in(home.mods) == "my own");
    CHECK(home.install(pack, R"(,"repair":true)") == json::compact(pack));
    CHECK(pack_in(home.mods) == content);

    write_text(home.mods / fmt::format("tolvu-{}.rtz", Sails::listing), "kept when he left");
    CHECK(home.unsubscribe() == R"("preservedLocalCopy")");
    CHECK(home.install(pack) == "! " + std::string(files_conflict));
    CHECK(home.install(pack, R"(,"repair":true)") == json::compact(pack));
    CHECK(pack_in(home.mods) == content);
}

TEST_CASE("a store that falls silent keeps neither the player from his library nor the launcher from its end") {
    Home home;
    const Pack earlier = home.publish(1, Sails::archive("plain"));
    REQUIRE(home.install(earlier) == json::compact(earlier));
    const std::string content = Sails::archive("striped");
    const Pack pack = home.publish(2, content);
    home.store_answers(pack, {.body = content, .fault = Reply::Fault::stalls});
    std::string answer;
    std::thread installing([&] { answer = home.install(pack); });
    REQUIRE(soon([&] { return home("workshop_subscriptions").contains("arrivedBytes"); }));
    // The store can be locked during the transfer, so a download must not hold it while it waits
    // for the network.
    CHECK(home.store.lock());
    CHECK(home("workshop_subscriptions").contains(R"("changing":true)"));
    // The change under way is the player's own, so it is not interrupted as the worker's would be.
    CHECK(home.unsubscribe() == "! A Workshop change is in progress. Retry shortly.");
    // Breaks off the stalled request, so that the install can answer and its thread be joined.
    home.client.end();
    installing.join();
    CHECK(answer == unfinished);
    CHECK(home("workshop_subscriptions").contains(R"("changing":false)"));
    CHECK(home.subscription().status == Status::pending);     // the next start goes on with it at once
}

TEST_CASE("killed at any moment of a change, the game finds the old pack or the new one, whichever way it went") {
    Home home;
    // One entry for each round, the pack expected afterwards: install, update, going back,
    // leaving.
    const std::string striped = Sails::archive("striped"), contents[] = {striped, Sails::archive("plain"), striped, ""};
    TemporaryFolder before, cut_off;
    std::string old;
    for (int round = 0; round < 4; ++round) {
        // The newest version is at the front and the oldest at the back. The empty answer passes
        // as success below, since it does not start with "! ".
        const auto go_back = [&]() -> std::string {
            if (home.subscription().version_held) return "";  // killed after the last record
            const std::string& newer = home.versions.front().publication_id;
            return home.install(home.versions.back(), fmt::format(R"(,"restoreFromPublicationId":"{}")", newer));
        };
        const auto change = [&] {
            const char* pin = round == 1 ? R"(,"collectionPin":true)" : "";
            return round < 2 ? home.install(home.versions.front(), pin) : round == 2 ? go_back() : home.unsubscribe();
        };
        if (round < 2) home.publish(round + 1, contents[round]);
        copy_folder(home.folder.path, before.path);
        int step = 1;
        // Each run starts from the same copy and is cut off one step later, until the change gets
        // through. That last run leaves the finished state from which the next round starts.
        for (bool killed = true; killed; ++step) {
            INFO("round " << round << ", killed at step " << step);
            copy_folder(before.path, home.folder.path);
            killed = killed_at(step, change);
            // Two ways of recovery are tried from the same wreck: the worker's pass and, after
            // this copy is put back, the player's repeated command.
            copy_folder(home.folder.path, cut_off.path);
            CHECK(home.look());                               // as the next start does
            const std::string found = pack_in(home.mods);
            // `old` is empty in the first round and the last entry of `contents` is empty too, so
            // a missing pack passes only in those two.
            CHECK((found == old || found == contents[round]));
            if (round < 3) CHECK(home.subscription().version_held == (round == 2 && found == contents[2]));
            if (round == 2) CHECK(home.subscription().current->archive_sha256 == sha256_hex(found));
            copy_folder(cut_off.path, home.folder.path);
            const std::string answer = change();              // finishes it
            CHECK((!answer.starts_with("! ")));
            CHECK(pack_in(home.mods) == contents[round]);
            CHECK(home.subscription().listing_id.empty() == (round == 3));
        }
        // The loop adds one after the run that was not killed, so more than 5 means at least 4
        // kills. Without any kill it would end at 2 and prove nothing.
        CHECK(step > 5);
        old = contents[round];
    }
}
