/*
 * Has a new package put together from stretches of an older one in the cache and from ranges
 * fetched from a local service that answers for cdn.openttd.org. Update sets up the store, cache,
 * service and job so that this works, and a case then spoils one thing and calls build(). Three
 * outcomes are told apart: a finished package, giving up without an error so that a normal
 * download can follow, and an error when the player paused. The last cases cover which package is
 * kept as a base and which plans are accepted.
 */
#include "downloads/openttd_delta.h"
#include "base/digest.h"
#include "downloads/queue.h"
#include "json/read.h"
#include "preferences/document.h"
#include "support/installation.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace downloads;

namespace {

constexpr const char* address = "https://cdn.openttd.org/new.zip";

// An update of OpenTTD waits, whose older package may lie in the download cache.
struct Update : Profile {
    // "old" has 3 + 100,000 + 3 = 100,006 bytes and "now" 5 + 100,000 + 6 + 1,000 = 101,011.
    // Members are initialised in this order, so "shared" must stay first, and both texts before
    // the plan.
    const std::string shared = std::string(100'000, 's'), old = "old" + shared + "end",
                      now = "newer" + shared + "middle" + shared.substr(0, 1000);
    // A stretch is its place in the new package, its place in the old one, and its length. The
    // second begins at 5 + 100,000 + 6 = 100,011 and takes again from place 3, so old bytes may be
    // used twice.
    const DeltaPlan plan{{"15.2", old.size(), sha256_hex(old)},
                         {"15.3", now.size(), sha256_hex(now)},
                         {{5, 3, 100'000}, {100'011, 3, 1000}}};
    const Job job{.id = "download-1",
                  .game_id = "openttd",
                  .release = {.tag = "15.3"},
                  .asset = {.id = 1, .size = now.size(), .url = address, .sha256 = sha256_hex(now)},
                  .status = Status::downloading};
    const files::Path cache = folder / "downloads", kept = cache / openttd_base_package;
    const TemporaryFolder kept_by_service;
    support::LocalService service{{.folder = kept_by_service.path, .hosts = {"cdn.openttd.org"}, .keeps_log = true}};
    net::Client client{service.endpoints()};

    Update() {
        auto core = *store.lock();
        REQUIRE(core->preferences->change([](auto& document) { document.settings.offline = false; }));
        // The job stands in the stored queue as well as in "job", because a pause is made in the
        // queue while the run holds only its own copy.
        core->downloads->stored.touch([&](Document& queue) { queue.jobs = {job}; });
        write_file(kept, old);
        answer([&](const support::Asked& asked) { return support::file_reply(asked, now); });
    }
    void answer(support::WebServer::Handler handler) {
        service.script(std::string("GET ") + address, std::move(handler));
    }
    // How many bytes did not have to be fetched. 0: it was given up, and nothing is left of it.
    std::uint64_t build() {
        JobRun run{store, client, job, {}};
        // Giving up is a success with nothing in it, so REQUIRE fails only when an error comes
        // back.
        const auto built = build_from_kept_package(&plan, run, job_download_parts(job).front());
        REQUIRE(built);
        // Besides the kept package, if it still exists, only the finished one may lie in the
        // cache. After giving up, a partly built file would raise the count.
        const std::size_t files = std::distance(std::filesystem::directory_iterator(cache), {});
        CHECK(files == std::filesystem::exists(kept) + built->has_value());
        // When built, this holds only if run.done is the whole size: 101,011 - (101,011 - 101,000)
        // = 101,000. When given up, nothing may count as reused.
        CHECK(run.reused == (*built ? run.done - (now.size() - run.reused) : 0));
        if (*built) CHECK(text_in((*built)->path) == now);
        return run.reused;
    }
};

}

TEST_CASE("a new OpenTTD is built from the kept one and a few new bytes") {
    Update update;
    CHECK(update.build() == 101'000);
    const auto asked = update.service.asked(std::string("GET ") + address);
    // Only the gaps are asked for: "newer" at 0 to 4 and "middle" at 100,005 to 100,010, 11 bytes
    // in all. The last stretch reaches the end of the package, so there is no third request.
    REQUIRE(asked.size() == 2);
    CHECK(asked[0].header("range") == "bytes=0-4");
    CHECK(asked[1].header("range") == "bytes=100005-100010");
}

TEST_CASE("whatever keeps a new OpenTTD from being built leaves a normal download") {
    using support::Asked, support::Reply;
    const std::function<void(Update&)> obstacles[] = {
        [](Update& update) { std::filesystem::remove(update.kept); },
        [](Update& update) { write_text(update.kept, std::string(update.old.size(), 'x')); },
        [](Update& update) {
            // The right bytes are still found behind the link, so it is the link itself that is
            // refused.
            std::filesystem::rename(update.kept, update.folder / "old.zip");
            std::filesystem::create_symlink(update.folder / "old.zip", update.kept);
        },
        [](Update& update) { update.answer([&](const Asked&) { return Reply{200, update.now}; }); },
        [](Update& update) { update.answer([](const Asked&) { return Reply{404}; }); },
        [](Update& update) {
            // The ranges asked for hold the right bytes here. Only the size of the whole file
            // tells that it is another one.
            update.answer([&](const Asked& asked) { return support::file_reply(asked, update.now + "x"); });
        },
        [](Update& update) {
            update.answer([&](const Asked& asked) {
                // Size and ranges fit but the bytes are wrong, so only the digest of the finished
                // package can show it.
                return support::file_reply(asked, std::string(update.now.size(), 'x'));
            });
        },
        [](Update& update) {
            update.answer([&](const Asked& asked) {
                Reply reply = support::file_reply(asked, update.now);
                reply.fault = Reply::Fault::cut_off;
                return reply;
            });
        },
    };
    for (auto& obstacle : obstacles) {
        // A new Update for each obstacle, since they change the cache or the service for good.
        Update update;
        obstacle(update);
        CHECK(update.build() == 0);
    }
}

TEST_CASE("a player who pauses an update ends its building too") {
    Update update;
    // The pause comes while a request is being answered, and the answer itself is right. The
    // building must therefore look at the queue again and not only at what it receives.
    update.answer([&](const support::Asked& asked) {
        (*update.store.lock())->downloads->stored.touch([](Document& queue) { queue.jobs[0].status = Status::paused; });
        return support::file_reply(asked, update.now);
    });
    JobRun run{update.store, update.client, update.job, {}};
    // Here the result is an error, not an empty success, or a normal download would follow the
    // pause. build() would stop at its REQUIRE.
    CHECK_FALSE(build_from_kept_package(&update.plan, run, job_download_parts(update.job).front()));
}

TEST_CASE("a package of OpenTTD is kept when the next one can be built from it") {
    Update update;
    std::filesystem::remove(update.kept);
    Job job = update.job;
    const auto package = update.cache / "package";
    write_text(package, update.old);
    // The job is still the one for 15.3, which is not the base of the plan, so the package stays
    // where it is.
    keep_base_package(&update.plan, job, package);
    CHECK(std::filesystem::exists(package));
    // Tag, size and digest now all match the plan's older version, and the package is kept.
    job.release.tag = "15.2";
    job.asset.size = update.old.size();
    job.asset.sha256 = sha256_hex(update.old);
    keep_base_package(&update.plan, job, package);
    CHECK(text_in(update.kept) == update.old);
    write_text(package, "second");
    // The job still claims to be 15.2, but the content is not. The good base must survive that.
    keep_base_package(&update.plan, job, package);
    CHECK(text_in(update.kept) == update.old);
}

TEST_CASE("only plans that make sense are followed") {
    using Stretches = std::vector<DeltaPlan::Reused>;
    // Both packages are 10 bytes long. Stretches must not be empty, pass either end or overlap in
    // the new package, while their order in the old one is free. With ~0ull the sum of place and
    // length wraps to 1, so simply comparing it with 10 would let it pass.
    struct { Stretches reused; bool usable; } cases[] = {
        {{{0, 0, 10}}, true},      {{{0, 5, 5}, {5, 0, 5}}, true}, {{}, false},
        {{{0, 0, 0}}, false},      {{{0, 0, 11}}, false},          {{{1, 0, 10}}, false},
        {{{0, 1, 10}}, false},     {{{0, 0, 5}, {4, 0, 5}}, false}, {{{0, ~0ull, 2}}, false},
        {Stretches(17), false}};
    for (auto& [reused, usable] : cases)
        CHECK(is_usable({{"1", 10, ""}, {"2", 10, ""}, reused}) == usable);
    // null is read without an error and gives no plan, so value() succeeds and the optional in it
    // is empty.
    CHECK_FALSE(json::read<std::optional<DeltaPlan>>("null\n").value());         // as builds for players have it
}
