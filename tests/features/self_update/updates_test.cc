/*
 * Drives the launcher's updater against a scripted local service, from reading the release feed to
 * handing a kept package to the installer. A case scripts the feed and package replies, then often
 * calls outcome(), which starts a fresh updater on the same folder and waits for it to settle.
 * What was kept on disk therefore passes from one look to the next, while the updater object and
 * the refusals do not. The last cases cut or fail the storage steps and plant links, to see which
 * update is left.
 */
#include "self_update/updates.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/workers.h"
#include "downloads/queue.h"
#include "json/read.h"
#include "marketplace/publishing/builds.h"
#include "self_update/blockers.h"
#include "support/desktop.h"
#include "support/killed.h"
#include "support/local_service.h"
#include "support/profile.h"
#include "support/signer.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using support::Reply;
using self_update::LauncherUpdates, self_update::Step;
using Fault = Reply::Fault;

namespace {

const std::string host = "https://updates.tolvu.example", next = "9.0.0", after_next = "9.0.1";
const std::string unexpected =
    "The tester release feed contains an unexpected package. The update was not installed.";
const std::string unavailable = "The tester package is not available yet. Check again shortly.";
const std::string wrongly_signed =
    "This update did not pass signature verification. Your app is unchanged; please report this release.";
const std::string interrupted = "The update download was interrupted. Check again to retry.";
const std::string unchecked =
    "Could not check tester releases. Your current app is unchanged. Try again when connected.";

std::string address(std::string_view version = next, std::string_view name = "tolvu") {
    return fmt::format("{}/rarozuv/releases/{}-rarozuv-{}-windows-x64-setup.exe", host, name, version);
}

// A launcher's updater with a service that has releases of one maintainer.
struct Updater : Profile {
    // Members are built in this order: the service needs the public key, the client the service,
    // and the uploads the client.
    support::Signer maintainer;
    support::LocalService service{
        {.folder = folder.path, .endpoints = {.update_key = base64(maintainer.public_key())}}};
    net::Client client{service.endpoints()};
    uploads::Uploads uploads{store, client, folder.path};
    Desktop desktop;
    publishing::BuildUploads builds{store, client, *desktop.shell, folder.path};
    files::Path program = folder / "launcher", kept = folder / "launcher-updates-v1";
    std::string package = "The next launcher.";
    std::atomic<int> changes = 0;                             // that the tray was told of
    std::optional<LauncherUpdates> updates;
    Worker thread;

    Updater() {
        set_offline(false);
        begin();
    }
    // This body runs before the members are destroyed, so the client is ended while the worker may
    // still be busy with a request.
    ~Updater() { client.end(); }

    // Replaces the updater, so the thread must not be running work() on the old one. Refusals are
    // cleared, as a release refused in an earlier look would otherwise not be fetched again that
    // day, and states is filled anew for the new object.
    void begin() {                                            // as a start of the launcher
        (*store.lock())->downloads->refused = {};
        const auto changed = [this] { ++changes; };
        updates.emplace(LauncherUpdates::Surroundings{*desktop.shell, store, client, uploads, builds, program, changed},
                        folder.path);
        states = {};
        states.add(store, *updates);
    }
    void start() {
        thread.start("updater", [this](std::stop_token stop) { updates->work(stop); });
    }
    static void look_again() { const ClocksAhead sooner{std::chrono::seconds(2)}; }

    // Signs the bytes that package holds at this moment, together with the version. After a change
    // of package an earlier manifest no longer matches, so offer() has to be called again.
    json::Object release(std::string version = next) const {
        const std::string signature = base64(maintainer.sign(package, "timestamp:1\tversion:" + version));
        json::Object ours{{"url", address(version)}, {"signature", signature}};
        return {{"version", version}, {"notes", "Boats."}, {"pub_date", "2026-01-01T00:00:00Z"},
                {"platforms", json::Object{{"linux-x86_64", std::move(ours)}}}};
    }
    void feed(Reply reply) { service.script("GET " + host + "/rarozuv/latest.json", std::move(reply)); }
    void feed(json::Object manifest) { feed(Reply{200, json::compact(json::Value(std::move(manifest)))}); }
    void offer(Reply reply, std::string_view name = "tolvu") {
        service.script("GET " + address(next, name), std::move(reply));
    }
    void offer() {
        feed(release());
        offer({200, package});
    }

    self_update::Status status() { return updates->status().value(); }
    // What a look at the feeds comes to: its error, or the status.
    std::string outcome() {
        thread.stop();
        begin();
        start();
        static constexpr Step ends[] = {Step::current, Step::ready, Step::paused, Step::error};
        REQUIRE(soon([&] { return std::ranges::find(ends, status().status) != std::end(ends); }));
        const auto now = status();
        // An error sentence takes precedence over the name of the state, so a table of cases can
        // list either in one column.
        return now.error.value_or(std::string(json::names<Step>[int(now.status)].text));
    }
    // Counts the first feed alone; requests for the legacy feed or a package are not in it.
    std::size_t asked() const { return service.asked("GET " + host + "/rarozuv/latest.json").size(); }
};

}

TEST_CASE("a newer release is fetched and kept, and the next start finds it without asking again") {
    Updater it;
    CHECK(it("launcher_update_status") ==
          fmt::format(R"({{"channel":"rarozuv","currentVersion":"{}","status":"idle","automatic":true,"version":null,)"
                      R"("notes":"","downloaded":0,"total":null,"checkedAt":null,"error":null,"restartBlocked":null,)"
                      R"("offline":false}})", program_version));
    it.offer();
    CHECK(it.outcome() == "ready");
    const auto feed = it.service.asked("GET " + host + "/rarozuv/latest.json").front();
    CHECK(feed.header("accept") == "application/json");
    CHECK(it.service.asked("GET " + address()).front().header("user-agent") == "tolvu-rarozuv-updater");
    CHECK(text_in(it.kept / "package.exe") == it.package);
    CHECK(text_in(it.kept / "staged.json") ==
          fmt::format(R"({{"manifest":{},"sha256":"{}","size":18}})", json::compact(json::Value(it.release())),
                      sha256_hex(it.package)));
    const auto now = it.status();
    CHECK((now.version == next && now.notes == "Boats." && now.downloaded == 18 && now.total == 18));
    CHECK(now.checked_at);

    // The second look begins with a new updater and still leaves the count at one feed request, so
    // ready came from the kept files.
    CHECK(it.outcome() == "ready");
    CHECK(it.asked() == 1);
    it.set_offline(true);
    CHECK(it.status().status == Step::ready);
}

TEST_CASE("whatever a feed or a package is otherwise, nothing of it is kept") {
    Updater it;
    const auto manifest = [&](std::string key, json::Value value) {
        auto changed = it.release();
        changed[key] = std::move(value);
        return Reply{200, json::compact(json::Value(std::move(changed)))};
    };
    const auto ours = [&](std::string url, std::string signature) {
        json::Object package{{"url", url}, {"signature", signature}};
        return manifest("platforms", json::Object{{"linux-x86_64", std::move(package)}});
    };
    const auto signed_for = [&](std::string comment) { return base64(it.maintainer.sign(it.package, comment)); };
    const std::string good = signed_for("version:" + next);
    // 14,000 numbers of four bytes make about 56,000 bytes, below the size at which the table has
    // a feed refused. Written out again as 1000000000.0 with a comma they take 13 bytes each,
    // about 182,000, so the manifest must be refused on arrival and not when it is read back.
    const auto long_when_kept = [&] {
        std::string text = json::compact(json::Value(it.release())), numbers = R"({"numbers":[1)";
        for (int i = 0; i < 14'000; ++i) numbers += ",1e9";   // 1000000000.0
        return Reply{200, text.replace(0, 1, numbers + "],")};
    };
    const Reply package{200, it.package};
    struct Case { Reply feed, package; std::string outcome; };
    // A version part of 9999999999 does not fit 32 bits and must still compare as older. An
    // address must match to the last character, hence the added question mark. The altered package
    // is 18 bytes long like the real one, so its size gives nothing away, and 67108865 is 64 MiB
    // and one byte. A redirect is not followed, even to the other address.
    for (auto& [feed, offered, outcome] : std::vector<Case>{
             {{204}, package, "current"},
             {{.fault = Fault::hangs_up}, package, unchecked},
             {{200, "<html>"}, package, unchecked},
             {{200, "[]"}, package, unchecked},
             {{200, std::string(60'001, ' ') + "{}"}, package, unchecked},
             {{302, "", {{"Location", host + "/rarozuv/feeds/legacy.json"}}}, package, unchecked},
             {manifest("platforms", json::Object()), package, unchecked},
             {manifest("version", std::string(program_version)), package, "current"},
             {manifest("version", "0.9.9999999999"), package, "current"},
             {manifest("version", after_next), package, unexpected},                     // another's package
             {manifest("version", "1.2.3-beta"), package, unexpected},
             {manifest("notes", std::string(12'001, 'n')), package, unexpected},
             {long_when_kept(), package, unexpected},
             {ours("https://elsewhere.example/setup.exe", good), package, unexpected},
             {ours(address() + "?", good), package, unexpected},
             {ours(address(), signed_for("version:" + after_next)), package, wrongly_signed},
             {ours(address(), signed_for("")), package, wrongly_signed},
             {ours(address(), base64(support::Signer().sign(it.package, "version:" + next))), package, wrongly_signed},
             {ours(address(), "?"), package, wrongly_signed},
             {ours(address(), good), {200, "The next launches."}, wrongly_signed},
             {ours(address(), good), {404}, unavailable},
             {ours(address(), good), {302, "", {{"Location", address(next, "quellspire")}}}, unavailable},
             {ours(address(), good), {200, it.package, {}, Fault::cut_off}, interrupted},
             {ours(address(), good), {200, ""}, "This tester package exceeds the supported size."},
             {ours(address(), good), {200, "", {{"Content-Length", "67108865"}}},
              "This tester package exceeds the supported size."}}) {
        CAPTURE(feed.body.substr(0, 300));
        it.feed(feed);
        // Both addresses give the same reply, as a good one at the second would stand in for a bad
        // first.
        it.offer(offered), it.offer(offered, "quellspire");
        CHECK(it.outcome() == outcome);
        // The time of checking is set once a feed gave a usable answer, even if its release is
        // then turned down; a feed that could not be read leaves it unset.
        CHECK(it.status().checked_at.has_value() == (outcome != unchecked));
        CHECK_FALSE(std::filesystem::exists(it.kept));
    }
}

TEST_CASE("the second feed and the second address stand in for the first") {
    Updater it;
    it.feed(Reply{503});
    auto manifest = it.release();
    // A reference into manifest: the address is changed in place, before the manifest is written
    // out for the legacy feed. The signature stays valid, as it covers the package and the version
    // but not the address.
    auto& ours = std::get<json::Object>(std::get<json::Object>(manifest["platforms"])["linux-x86_64"]);
    ours["url"] = address(next, "quellspire");
    it.service.script("GET " + host + "/rarozuv/feeds/legacy.json", Reply{200, json::compact(json::Value(manifest))});
    it.offer({200, "Nobody signed this."}, "quellspire");
    it.offer({404});
    CHECK(it.outcome() == wrongly_signed);                    // worth more than that the other one is missing
    it.offer({200, it.package});
    CHECK(it.outcome() == "ready");
}

TEST_CASE("a release is refused for that day only when neither address may have it yet") {
    Updater it;
    it.feed(it.release());
    const std::string large = "This tester package exceeds the supported size.";
    // The refusal is looked up by version, a space and the signature. The comment signed here has
    // to equal the one in release(), or the key would name another offer.
    const std::string offer = next + ' ' + base64(it.maintainer.sign(it.package, "timestamp:1\tversion:" + next));
    const Reply unsigned_one{200, "Nobody signed this."}, missing{404}, empty{200, ""},
        cut_off{200, it.package, {}, Fault::cut_off}, oversized{200, "", {{"Content-Length", "67108865"}}};
    struct Case { Reply first, second; std::string told; bool is_refused; };
    // A refusal is recorded when one address has a definitely bad package, unsigned or announced
    // as too large, and the other answers 404. A transfer cut off or an empty body may still turn
    // into the right package, so unsigned_one with cut_off is told as wrongly signed yet not
    // refused. Two missing packages are not refused either.
    for (auto& [first, second, told, is_refused] : std::vector<Case>{
             {unsigned_one, missing, wrongly_signed, true},
             {unsigned_one, cut_off, wrongly_signed, false},
             {unsigned_one, empty, wrongly_signed, false},
             {missing, unsigned_one, wrongly_signed, true},
             {cut_off, unsigned_one, wrongly_signed, false},
             {oversized, missing, unavailable, true},
             {oversized, cut_off, interrupted, false},
             {empty, missing, unavailable, false},
             {empty, empty, large, false},
             {missing, missing, unavailable, false}}) {
        CAPTURE(fmt::format("{} {}, then {} {}", first.status, first.body, second.status, second.body));
        it.offer(first), it.offer(second, "quellspire");
        CHECK(it.outcome() == told);
        // check() has a value when the offer may be fetched, so the two sides have to be
        // opposites.
        CHECK((*it.store.lock())->downloads->refused.check("launcher", offer).has_value() != is_refused);
    }
}

TEST_CASE("the player decides whether the launcher looks by itself, and each answer pauses what is fetched") {
    Updater it;
    it.offer();
    CHECK(it("launcher_update_preferences", "{}").starts_with("! invalid args"));
    it.offer({.status = 200, .body = std::string(20'000'000, ' '), .pace = 400'000});
    it.start();
    REQUIRE(soon([&] { return it.status().downloaded > 0; }));
    CHECK(it.status().total == 20'000'000);
    CHECK(it("launcher_update_preferences", R"({"automatic": false})") == "null");
    CHECK(text_in(it.kept / "settings.json") == R"({"automatic":false})");
    REQUIRE(soon([&] { return it.status().status == Step::paused; }));
    CHECK_FALSE(it.status().error);
    CHECK(it.status().error_code.empty());

    it.offer();
    const auto before = it.asked();
    it.thread.stop();
    it.begin();
    CHECK_FALSE(it.status().automatic);
    CHECK(it("launcher_update_check") == "null");
    // Asked twice before the worker runs, and counted below as one look. With automatic off it is
    // this request that makes the updater look at all.
    CHECK(it("launcher_update_check") == "null");
    it.start();
    REQUIRE(soon([&] { return it.status().status == Step::ready; }));
    CHECK(it.asked() == before + 1);
}

TEST_CASE("offline nothing is asked, and a quarter of an hour later or back online it looks again") {
    Updater it;
    it.feed(Reply{204});
    it.set_offline(true);
    CHECK(it("launcher_update_check") == "null");
    it.start();
    REQUIRE(soon([&] { return it.changes > 0; }));            // it has looked at what is kept
    CHECK(it.status().status == Step::offline);
    CHECK(it.asked() == 0);
    it.set_offline(false);
    REQUIRE(soon([&] { return it.look_again(), it.status().status == Step::current; }));
    CHECK(it.asked() == 1);
    const ClocksAhead later{std::chrono::minutes(15)};
    CHECK(soon([&] { return it.asked() == 2; }));
}

TEST_CASE("a refused release is fetched again when the player asks, another day, or when something else is offered") {
    Updater it;
    it.offer();
    it.offer({200, "Nobody signed this."});
    const auto fetched = [&] { return it.service.asked("GET " + address()).size(); };
    // The count and the state are tested together, as an earlier look may have left the same state
    // and would let the wait end too soon.
    const auto has_looked = [&](std::size_t times, Step outcome) {
        return soon([&] { return it.asked() == times && it.status().status == outcome; });
    };
    it.start();
    REQUIRE(has_looked(1, Step::error));
    CHECK(fetched() == 1);
    {
        // The feed is asked again after a quarter of an hour, but the refused package is not:
        // fetched() stays at 1 while the error is still shown.
        const ClocksAhead later{std::chrono::minutes(15)};
        REQUIRE(has_looked(2, Step::error));
        CHECK(it.status().error == wrongly_signed);
        CHECK(fetched() == 1);
    }
    CHECK(it("launcher_update_check") == "null");
    it.look_again();
    REQUIRE(has_looked(3, Step::error));
    CHECK(fetched() == 2);
    {
        const ClocksAhead next_day{std::chrono::hours(25)};
        REQUIRE(has_looked(4, Step::error));
        CHECK(fetched() == 3);
    }
    // Other bytes give another signature, so the offer no longer matches the refusal although the
    // version is still 9.0.0. At 26 hours one hour has passed since the refusal at 25.
    it.package = "What was meant.";
    it.offer();
    const ClocksAhead soon_after{std::chrono::hours(26)};
    CHECK(has_looked(5, Step::ready));
}

TEST_CASE("where the player may not replace the program, or trusts nobody, nothing is fetched") {
    Updater it;
    it.offer();
    // outcome() builds a new updater, which takes up this path. Its folder does not exist, so no
    // program could be put there.
    it.program = it.folder / "nowhere/launcher";
    CHECK(it.outcome() == "The tester updater is unavailable.");
    CHECK(it.asked() == 0);
}

TEST_CASE("a kept update is handed over once it has been checked anew") {
    Updater it;
    std::string installed;
    const auto install = [&](const Result<>& answer = {}) {
        const auto done = it.updates->install_staged_update([&](const self_update::StagedUpdate& update) {
            // The callback stands for the installer: the status must already be installing while
            // it runs, and its answer decides what follows. A failure brings back ready, success
            // leaves installing.
            CHECK(it.status().status == Step::installing);
            installed = update.release.version + " " + update.package;
            return answer;
        });
        return done ? "installed" : done.error().text;
    };
    CHECK(install() == "No downloaded update is ready. Check for updates first.");
    it.offer();
    REQUIRE(it.outcome() == "ready");
    it.thread.stop();
    CHECK(install(fail("It does not start.")) == "It does not start.");
    CHECK(it.status().status == Step::ready);
    CHECK(install() == "installed");
    CHECK(installed == next + " " + it.package);
    CHECK(it.status().status == Step::installing);

    const auto package = it.kept / "package.exe", record = it.kept / "staged.json";
    const std::string kept = text_in(record);
    // Each call starts from the untouched record and replaces the first match alone, so one field
    // disagrees with the rest. If old were not found, replace() would throw instead of passing
    // silently.
    const auto changed = [&](std::string_view old, std::string_view other) {
        std::string text = kept;
        write_text(record, text.replace(text.find(old), old.size(), other));
        return install();
    };
    CHECK(changed(R"("size":18)", R"("size":19)") == "The saved update is incomplete. Check again.");
    CHECK(changed(R"("size":18)", R"("size":0)") == "The saved update has an invalid size. Check again to replace it.");
    CHECK(changed("version", "versio") == "The saved release information is invalid.");
    CHECK(changed(next, after_next) == unexpected);
    write_text(record, kept);
    // Same length as before, so the size passes and the digest finds it. With the digest in the
    // record adjusted too, the signature is what is left to find it.
    write_text(package, "The next launches.");
    CHECK(install() == "The saved update changed. Check again to replace it.");
    CHECK(changed(sha256_hex(it.package), sha256_hex("The next launches.")) ==
          "The saved update did not pass signature verification. Check again.");
    CHECK(changed(fmt::format(R"("version":"{}")", next), fmt::format(R"("version":"{}")", program_version)) ==
          "No downloaded update is ready. Check for updates first.");
    CHECK_FALSE(std::filesystem::exists(package));            // it is no update any more

    write_text(it.folder / "elsewhere", kept);
    // This would throw if the record were still there, so it also shows that the record went with
    // the package.
    std::filesystem::create_symlink(it.folder / "elsewhere", record);
    CHECK(install() == "Update storage must not contain links.");
    CHECK(it.outcome() == "Update storage must not contain links.");
    CHECK(text_in(it.folder / "elsewhere") == kept);
}

TEST_CASE("an update that was refused gives way to the one that mends it, and stays ready until then") {
    Updater it;
    it.offer();
    REQUIRE(it.outcome() == "ready");
    const auto refuse = [&] {
        it.look_again();
        return it.updates->install_staged_update([](auto&) -> Result<> { return fail("It does not start."); });
    };
    CHECK_FALSE(refuse());
    // A start that finds a kept update asks no feed; the failed install is what sends the updater
    // to look again.
    REQUIRE(soon([&] { return it.look_again(), it.asked() == 2; }));
    REQUIRE(soon([&] { return !refuse() && it.status().version == next; }));
    it.feed(it.release(after_next));
    it.service.script("GET " + address(after_next), {200, it.package});
    CHECK_FALSE(refuse());
    REQUIRE(soon([&] { return it.look_again(), it.status().version == after_next; }));
    CHECK(soon([&] { return it.status().status == Step::ready; }));
}

TEST_CASE("a newer launcher that the player has installed by hand is what a restart leads to, and nothing older") {
    Updater it;
    const auto install_by_hand = [&](std::string_view version) {
        const auto unpacked = it.folder / "unpacked";
        write_text(unpacked, fmt::format("#!/bin/sh\necho {}\n", version));
        std::filesystem::permissions(unpacked, std::filesystem::perms::owner_all);
        std::filesystem::rename(unpacked, it.program);
    };
    const auto install = [&](const self_update::StagedUpdate& update) {
        // An empty package stands for a program that is already in place, so there is nothing to
        // write.
        CHECK(update.package.empty());
        return Result<>();
    };
    const auto is_ready = [&](std::string_view version) {
        return soon([&] {
            it.look_again();
            return it.status().status == Step::ready && it.status().version == version;
        });
    };
    // An older program put there by hand changes nothing: the download becomes ready. The newer
    // one then takes its place, and the downloaded package is deleted.
    install_by_hand("0.0.1");
    it.offer();
    CHECK(it.outcome() == "ready");
    install_by_hand(after_next);
    CHECK(is_ready(after_next));
    CHECK_FALSE(std::filesystem::exists(it.kept / "package.exe"));
    CHECK(it.updates->install_staged_update(install));

    install_by_hand("0.0.1");
    REQUIRE(it.outcome() == "ready");
    it.thread.stop();                                         // it had no time to notice
    // With the worker stopped, install_staged_update() has to look at the program itself. That one
    // has the version of the kept package, 9.0.0, which suffices for the package to be dropped.
    install_by_hand(next);
    CHECK(it.updates->install_staged_update(install));
    CHECK_FALSE(std::filesystem::exists(it.kept / "package.exe"));
}

TEST_CASE("a kill while an update is kept leaves the old one, the new one or nothing, and nothing stands in the way") {
    Updater it;
    // This release has to be signed before package changes below, as release() signs whatever
    // package holds.
    const self_update::StagedUpdate old{*self_update::read_release(it.release()), it.package};
    it.package = "The launcher after that.";
    const self_update::StagedUpdate later{*self_update::read_release(it.release(after_next)), it.package};
    bool was_killed = true;
    for (int step = 1; was_killed; ++step) {
        CAPTURE(step);
        // Staging over whatever the last kill left must succeed, which is how the loop shows that
        // nothing stands in the way.
        REQUIRE(self_update::stage_update(it.kept, old));
        was_killed = killed_at(step, [&] { (void)self_update::stage_update(it.kept, later); });
        const auto found = self_update::load_staged_update(it.kept, *it.service.endpoints(), it.program);
        // If an update loads, it must belong together: package and release both old or both later,
        // and after an unharmed run the later one. If it does not load, clearing the folder has to
        // work.
        if (found) {
            REQUIRE(*found);
            CHECK((*found)->package == ((*found)->release.version == next ? old : later).package);
            CHECK((was_killed || (*found)->release.version == after_next));
        } else CHECK(self_update::clear_staged_update(it.kept));
    }
    CHECK(self_update::stage_update(it.kept, later));
}

TEST_CASE("a full disk and links in its folder keep an update away, and the one before stays") {
    Updater it;
    const auto write = [&] {
        const auto written = self_update::write_storage_file(it.kept, "settings.json", "new");
        return written ? text_in(it.kept / "settings.json") : written.error().text;
    };
    CHECK(write() == "new");
    // A pending file left by a kill must not stop the next write.
    write_text(it.kept / "settings.json.pending", "left by a kill");
    CHECK(write() == "new");
    write_text(it.kept / "settings.json", "old");
    const std::errc full = std::errc::no_space_on_device;
    for (auto [step, sentence] : {
             std::pair(files::Step::create, "Could not stage the update."),
             {files::Step::write, "Could not save the update. Free some disk space and retry."},
             {files::Step::flush, "Could not save the update. Free some disk space and retry."},
             {files::Step::rename, "Could not finish saving the update."}}) {
        // Fails the first such step in the kept folder. All four come before the new file has
        // replaced the old, so the old text must stand.
        const At at{step, 1, it.kept, [&] { return std::make_error_code(full); }};
        CHECK(write() == sentence);
        CHECK(text_in(it.kept / "settings.json") == "old");
    }
    {
        // A thrown exception, unlike a returned error, has to be caught on the way and turned into
        // an ordinary error state.
        const auto stumble = []() -> files::Failure { throw std::runtime_error("half done"); };
        const At at{files::Step::create, 1, it.kept, stumble};
        it.offer();
        CHECK(it.outcome() == "The update download was interrupted.");
    }
    std::filesystem::remove(it.kept / "settings.json");
    std::filesystem::create_directory(it.kept / "settings.json");
    CHECK(write() == "Invalid update storage file.");
    std::filesystem::rename(it.kept, it.folder / "elsewhere");
    std::filesystem::create_directory_symlink(it.folder / "elsewhere", it.kept);
    CHECK(write() == "Update storage must not be a link.");
    CHECK(it("launcher_update_preferences", R"({"automatic": false})") == "! Update storage must not be a link.");
    CHECK(it.status().automatic);

    // The link now leads to a foreign record. The updater must stop before it asks a feed, and
    // must leave that record as it was.
    write_text(it.folder / "elsewhere/staged.json", "somebody else's");
    const auto before = it.asked();
    CHECK(it.outcome() == "Update storage must not be a link.");
    CHECK(it.asked() == before);
    CHECK(text_in(it.folder / "elsewhere/staged.json") == "somebody else's");
}
