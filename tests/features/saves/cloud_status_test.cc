/*
 * Feeds made-up status answers to parse_cloud_status and checks that one bad entry rejects the
 * whole list, rather than being dropped from it.
 */
#include "saves/cloud_status.h"
#include "json/read.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace saves;

TEST_CASE("what the cloud says of its slots counts whole or not at all") {
    const std::string digest(64, 'd'), revision = "0b5f5b2e-0c55-4a9b-8f1e-0a7f6f1f2a3b";
    const auto save = [&](int slot, std::string_view revision, std::string_view digest) {
        return fmt::format(R"({{"slot":{},"revision":"{}","digest":"{}","bytes":51}})", slot, revision, digest);
    };
    // Folds the three outcomes into one text: the error, "disabled" for a result without slots, or
    // the number of slots.
    const auto parse = [](std::string_view saves, bool enabled = true, std::string_view game = "freedoom-1") {
        const auto slots = parse_cloud_status(json::read<json::Value>(fmt::format(
            R"({{"gameId":"{}","enabled":{},"saves":[{}],"history":[]}})", game, enabled, saves)).value());
        if (!slots) return slots.error().text;
        return *slots ? fmt::format("{} slots", (*slots)->size()) : "disabled";
    };
    const std::string odd = "Cloud save revisions could not be verified.", good = save(7, revision, digest);
    std::string all;
    for (Slot slot : all_slots) all += (all.empty() ? "" : ",") + save(int(slot), revision, digest);

    CHECK(parse(good + "," + save(10, "urn:uuid:" + revision, digest)) == "2 slots");
    CHECK(parse(all) == "64 slots");
    CHECK(parse("", false) == "disabled");
    // Being disabled does not excuse a bad list: slot 7 is in it twice, and that is still refused.
    CHECK(parse(all + "," + good, false) == odd);
    CHECK(parse(good, true, "freedoom-2") == odd);
    // The first entry is fine alone but repeats slot 7. The last two use slot 10, accepted above,
    // so only the revision or the digest can be to blame.
    for (auto& wrong : {save(7, revision, digest), save(8, revision, digest), save(-1, revision, digest),
                        save(10, "1", digest), save(10, revision, std::string(64, 'D'))})
        CHECK(parse(good + "," + wrong) == odd);
}
