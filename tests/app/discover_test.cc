/*
 * Plays a newcomer who asks for suggestions and charts, then switches to offline and asks again.
 * The order matters: the charts that are read online are the ones that can answer later from the
 * cache.
 */
#include "json/read.h"
#include "support/player.h"
#include <doctest/doctest.h>

TEST_CASE("a newcomer finds suggestions and charts, and the charts are still there offline") {
    Player player;
    CHECK(player("discovery_action", R"({"action": "start"})") == "null");
    CHECK(player("hub_request", R"({"action": "community-game-tags", "data": {"view": "discovery-index"}})")
              .starts_with(R"({"tags":[{"name":)"));

    // Two kinds and three periods make six charts, each asked for its history and its document.
    for (std::string kind : {"interest", "releases"})
        for (std::string period : {"7d", "30d", "all"}) {
            const std::string which = R"("kind": ")" + kind + R"(", "period": ")" + period + R"("})";
            const auto days = player("chart_request", R"({"action": "history", )" + which);
            const auto chart = player("chart_request", R"({"action": "document", )" + which);
            CHECK(json::read<json::Value>(days)->find<json::Array>("items")->size() > 1);
            CHECK(chart.contains(R"("previousDocument":{)"));
            CHECK(chart.ends_with(R"("transport":{"mode":"online"}})"));
        }
    auto snapshot = json::read<json::Value>(player("snapshot", R"({"includeReleases": false})")).value();
    auto settings = *snapshot.find("preferences")->find("settings");
    // The settings are sent back whole, with this one value changed.
    std::get<json::Object>(settings)["offline"] = true;
    CHECK(player("save_settings", R"({"value": )" + json::compact(settings) + "}") == "null");
    // One of the six charts above; had it not been read there, nothing could be cached.
    CHECK(player("chart_request", R"({"action": "document", "kind": "interest", "period": "30d"})")
              .ends_with(R"("transport":{"mode":"cached"}})"));
}
