#include "base/clock.h"
#include "base/uuid.h"
#include "json/read.h"
#include "support/community.h"
#include "support/pictures.h"
#include "support/player.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>

using json::Value;

namespace {

// What the pages ask through the launcher, which passes on only the fields that it knows.
struct Pages : Player {
    std::string text(std::string_view area, std::string_view action, std::string_view data = "{}") {
        return (*this)(fmt::format("{}_request", area), fmt::format(R"({{"action":"{}","data":{}}})", action, data));
    }
    Value ask(std::string_view area, std::string_view action, std::string_view data = "{}") {
        const auto answer = text(area, action, data);
        INFO(area, " ", action, " ", answer);
        REQUIRE(answer.starts_with("{"));
        return json::read<Value>(answer).value();
    }
};

std::size_t count(const Value& answer, std::string_view list) {
    const Value* found = answer.at(list);
    return found ? std::get<json::Array>(*found).size() : 0;
}

std::string text_at(const Value& answer, std::string_view pointer) {
    const Value* found = answer.at(pointer);
    const auto* text = found ? std::get_if<std::string>(found) : nullptr;
    return text ? *text : "";
}

struct Area {
    const char *command, *list, *open, *write, *change, *keep, *say, *take_back, *add, *remove, *report;
};

// How `write` and the like are told which verb is meant.
std::string with(std::string_view fields, std::string_view operation) {
    return fmt::format(R"({{{}{}"requestKey":"{}"}})", operation.empty() ? "" : fmt::format(R"("operation":"{}",)", operation),
                       fields, Uuid::random().text());
}

}

TEST_CASE("everything that people write is listed, opened, written, changed, kept, answered and removed in one way") {
    Pages pages;
    constexpr Area areas[] = {
        {"forum", "snapshot", "thread", "create", "edit-thread", "subscribe", "reply", "delete-post", "", "delete-thread", "report"},
        {"guide", "snapshot", "detail", "publish", "publish", "bookmark-set", "", "", "", "unpublish", "report"},
        {"community_group", "snapshot", "detail", "write", "change", "keep", "say", "take-back", "add", "remove", "report"},
        {"creator", "snapshot", "space", "space-create", "space-save", "follow", "update-comment-save",
         "update-comment-remove", "update-publish", "space-archive", "report"},
        {"curator", "snapshot", "space", "page-save", "page-save", "follow", "", "", "recommendation-submit", "page-archive", "report"},
        {"support", "snapshot", "thread", "create", "", "", "reply", "", "", "status", ""}};
    for (auto& area : areas) {
        INFO(area.command);
        const bool is_group = std::string_view(area.command) == "community_group";
        const auto change = [&](std::string_view verb, const std::string& fields) {
            return pages.ask(area.command, is_group ? "write" : verb, with(fields, is_group ? verb : ""));
        };
        const auto before = count(pages.ask(area.command, area.list), "/items");
        CHECK(before >= 1);
        const Value made = change(area.write, R"("title":"A title","about":"A line","text":"A text",)");
        const std::string id = text_at(made, "/item/id"), which = fmt::format(R"("id":"{}",)", id);
        CHECK(made.at("/item/mine"));
        const Value all = pages.ask(area.command, area.list);
        CHECK(count(all, "/items") == before + 1);
        CHECK(std::ranges::any_of(*all.find<json::Array>("items"), [&](const Value& item) {
            return text_at(item, "/id") == id && text_at(item, "/about") == "A line" && !item.find("text");
        }));
        if (*area.change) {
            CHECK(text_at(change(area.change, which + R"("revision":1,"text":"Another",)"), "/item/text") == "Another");
            CHECK(pages.text(area.command, is_group ? "write" : area.change,
                             with(which + R"("revision":1,"text":"Late",)", is_group ? "change" : "")).starts_with("!"));
        }
        if (*area.keep) CHECK(change(area.keep, which + R"("on":true,)").at("/item/count")->whole() == 1);
        if (*area.say) {
            const Value said = change(area.say, which + R"("text":"Hello",)");
            const Value& post = std::get<json::Array>(*said.at("/item/posts")).back();
            CHECK(text_at(post, "/by") == "Robin Vale");
            if (*area.take_back) {
                const auto left = change(area.take_back, which + fmt::format(R"("postId":"{}",)", text_at(post, "/id")));
                CHECK(count(left, "/item/posts") == count(said, "/item/posts") - 1);
            }
        }
        if (*area.add) CHECK(count(change(area.add, which + R"("title":"A part",)"), "/item/items") == 1);
        if (*area.report) {
            change(area.report, which + R"("reason":"A test",)");
            CHECK(count(pages.ask(area.command, area.list), "/items") == before);
        }
        CHECK(*change(area.remove, which).find("item") == Value(nullptr));
        CHECK(pages.text(area.command, area.open, fmt::format(R"({{"id":"{}"}})", id)).starts_with("!"));
    }
}

TEST_CASE("who writes twice by mistake has written once, gets an answer, and finds both after a restart") {
    Pages pages;
    const std::string question = R"({"title":"Which map?","text":"I cannot choose.","requestKey":"once"})";
    const Value first = pages.ask("forum", "create", question);
    CHECK(pages.ask("forum", "create", question) == first);
    CHECK(count(first, "/item/posts") == 0);
    const std::string id = text_at(first, "/item/id"), which = fmt::format(R"({{"id":"{}"}})", id);

    const ClocksAhead later(std::chrono::seconds(21));
    CHECK(pages.ask("hub", "snapshot").at("/unread/forums")->whole().value_or(0) >= 1);
    const Value answered = pages.ask("forum", "thread", which);
    REQUIRE(count(answered, "/item/posts") == 1);
    CHECK(text_at(answered, "/item/posts/0/author") != "robin-vale");

    support::Community again(pages.home / "service");
    const json::Object fields{{"id", id}};
    CHECK(*again.answer("forums", "thread", fields, "")->at("/item/posts") == *answered.at("/item/posts"));
}
