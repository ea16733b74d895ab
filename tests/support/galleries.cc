/*
 * Answers requests for galleries and their files from content that is embedded in the program. On
 * the first request `Published` reads the pages, replaces each file name by the digest and size of
 * its content, and remembers the content under that digest. A page therefore names exactly the
 * hashes by which the asset address finds the files.
 */
#include "support/galleries.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/embedded.h"
#include "json/read.h"
#include <algorithm>
#include <fmt/format.h>

extern "C" const Embedded made_up_community[];

namespace support {
namespace {

struct File { std::string mime; std::string_view content; };

// The pages of galleries, and by their digests the files that they name.
struct Published {
    json::Array pages;
    std::map<std::string, File> files;

    Published() : pages(json::read<json::Array>(content_of("pages.json")).value()) {
        for (auto& page : pages) describe_files(page);
    }
    static std::string_view content_of(const std::string& name) {
        // Each file that pages.json names must be embedded under "gallery/", as the result is used
        // without a check.
        return find_embedded(made_up_community, "gallery/" + name)->text();
    }
    // In the place of a file's name, pages tell its digest and size.
    void describe_files(json::Value& value) {
        if (auto* all = std::get_if<json::Array>(&value)) for (auto& one : *all) describe_files(one);
        auto* members = std::get_if<json::Object>(&value);
        if (!members) return;
        for (auto& [name, member] : *members) describe_files(member);
        // Taking the name out of the object is what keeps it from the pages; objects without a
        // "file" stay as they are.
        const auto name = members->extract("file");
        if (!name) return;
        const json::Value& about = members->contains("metadata") ? members->at("metadata") : value;
        const std::string_view content = content_of(std::get<std::string>(name.mapped()));
        const std::string digest = sha256_hex(content);
        // Files with the same content share one entry, and the type of the last one counts.
        files[digest] = {*about.find<std::string>("mime"), content};
        (*members)["sha256"] = digest;
        (*members)["sizeBytes"] = std::uint64_t{content.size()};
    }
};

std::string now() {
    using namespace std::chrono;
    // Whole seconds only: 1769860800999 ms becomes 2026-01-31T12:00:00Z.
    const sys_seconds time{seconds(now_unix_ms() / 1000)};
    const year_month_day day{floor<days>(time)};
    const hh_mm_ss clock{time - floor<days>(time)};
    return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}Z", int(day.year()), unsigned(day.month()),
                       unsigned(day.day()), clock.hours().count(), clock.minutes().count(), clock.seconds().count());
}

json::Value page_of(const Published& published, const std::string& project) {
    const auto found = std::ranges::find_if(
        published.pages, [&](auto& page) { return *page.template find<std::string>("projectId") == project; });
    // A project without galleries gets a valid page with an empty list, not an error.
    json::Object page{{"schemaVersion", std::int64_t{1}}, {"projectId", project}, {"galleries", json::Array()},
                      {"nextCursor", nullptr}};
    if (found != published.pages.end()) page = std::get<json::Object>(*found);
    page["capturedAt"] = now();
    return page;
}

}

std::optional<Reply> gallery_answer(const Asked& asked) {
    static const Published published;
    if (asked.path == "/api/project-media/gallery")
        return Reply{200, json::compact(page_of(published, asked.field("projectId"))),
                     {{"Content-Type", "application/json"}}};
    // No hash means that the request is not for here, while an unknown hash is answered below with
    // 404.
    if (asked.path != "/api/project-media/asset" || asked.field("hash").empty()) return std::nullopt;
    const auto file = published.files.find(asked.field("hash"));
    if (file == published.files.end())
        return Reply{404, R"({"code":"not_found"})", {{"Content-Type", "application/json"}}};
    Reply reply = file_reply(asked, std::string(file->second.content), file->second.mime);
    reply.headers.emplace_back("ETag", '"' + file->first + '"');
    return reply;
}

}
