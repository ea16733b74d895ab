/*
 * Checks which mods are taken from the update service, with a local service that plays scripted
 * answers to a real client. Offers that do not fit are dropped one by one, while an answer that is
 * wrong as a whole gives a refusal. The helper fetch turns both into text, so an empty string
 * means a good answer with nothing to renew.
 */
#include "mods/updates.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/local_service.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using support::Reply;
using namespace mods;

TEST_CASE("the update service can renew reviewed mods, and nothing else") {
    TemporaryFolder folder;
    support::LocalService service({.folder = folder.path});
    net::Client client(service.endpoints());
    const std::string digest(64, 'a');
    // The text in more stands before another member, so it has to end with a comma. The version is
    // written in three places that have to agree.
    const auto mod = [&](std::string_view id, std::string_view version, std::string_view more = "") {
        return fmt::format(
            R"({{"id": "{}", "gameId": "zelda64", "version": "{}", {}"managed": {{"kind": "zelda64-nrm",
                 "minimumGameVersion": "1.2.0",
                 "archiveUrl": "https://mods.tolvu.example/package/download/Robin/Sky/{}/",
                 "archiveBytes": 100, "archiveSha256": "{}", "payloadPath": "sky.nrm", "payloadBytes": 90,
                 "payloadSha256": "{}", "nrmId": "sky", "version": "{}"}}}})",
            id, version, more, version, digest, digest, version);
    };
    const std::string known = "[" + mod("sky", "1.0.0") + "]";
    Reviewed reviewed;
    reviewed.source_mods = known;
    const auto fetch = [&] {
        const auto mods = fetch_mod_updates(client, reviewed, {});
        if (!mods) return mods.error().text;
        std::string all;
        for (auto& mod : *mods) all += mod.id + " " + mod.version + ";";
        return all;
    };
    const auto offer = [&](std::string_view mods, int version = 3) {
        service.script("GET /api/mods", Reply{200, fmt::format(R"({{"version": {}, "mods": [{}]}})", version, mods)});
        return fetch();
    };
    // Moon is not among the known mods, so it is dropped while sky is renewed.
    CHECK(offer(mod("sky", "1.1.0") + "," + mod("moon", "1.0.0")) == "sky 1.1.0;");
    CHECK(offer(mod("sky", "1.1.0"), 2) == "sky 1.1.0;");
    // Two offers for one id cancel each other; the newer one is not picked.
    CHECK(offer(mod("sky", "1.1.0") + "," + mod("sky", "1.2.0")) == "");
    CHECK(offer(mod("sky", "1.1.0", R"("minimumClientVersion": "0.1.0", )")) == "");
    CHECK(offer("", 4) == "The mod update format changed. Update Tolvu first.");
    // One row and 500 more make 501. All have the same id, so the refusal shows that rows are
    // counted before duplicates are dropped.
    std::string many = mod("a", "1.0.0");
    for (int i = 1; i < 501; ++i) many += "," + mod("a", "1.0.0");
    CHECK(offer(many) == "The mod update format changed. Update Tolvu first.");
    CHECK(offer("1") == "The mod update response is invalid.");

    // Answers with version 1 unless format 2 is asked for, so the update is found only by a
    // request for the older format.
    service.script("GET /api/mods", [&](const support::Asked& asked) {
        const bool is_older = asked.field("format") == "2";
        return Reply{200, is_older ? R"({"version": 2, "mods": [)" + mod("sky", "1.1.0") + "]}" : R"({"version": 1})"};
    });
    CHECK(fetch() == "sky 1.1.0;");
    // A redirect is not followed but counts as a service that was not reached. The second body is
    // one byte longer than 1 MiB.
    for (auto& [reply, refusal] : std::vector<std::pair<Reply, std::string>>{
             {{302, "", {{"Location", "/elsewhere"}}},
              "The mod update service could not be reached. Installed files were retained."},
             {{200, std::string((1 << 20) + 1, ' ')}, "The mod response exceeds its budget."},
             {{200, std::string(1000, ' '), {}, Reply::Fault::cut_off}, "The mod response was interrupted."},
             {{.fault = Reply::Fault::hangs_up}, "The mod update service is unavailable."}}) {
        service.script("GET /api/mods", reply);
        CHECK(fetch() == refusal);
    }
}
