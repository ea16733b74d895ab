/*
 * Sets up both ends of a Workshop download: a pack published on a local service, and a player
 * whose library has the game. Publishing stores the archive with the service and rewrites a JSON
 * file that lists the versions. Each request then builds its answer from that file and the stored
 * archives, so a test can publish again between two requests and the next answer follows. The file
 * is first written by the first publication.
 */
#pragma once
#include "base/digest.h"
#include "json/read.h"
#include "library/document.h"
#include "preferences/document.h"
#include "support/local_service.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/workshop.h"
#include "support/zip.h"
#include "workshop/install.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

// A texture pack for the Workshop's game, which a test publishes in versions of its own.
struct Sails {
    static constexpr char listing[] = "00000000-0000-4000-8000-000000000001";

    // Declared before the service, which is given its path: members are built in this order and
    // destroyed in reverse, so the service is gone before its folder.
    TemporaryFolder kept;
    support::LocalService service{{.folder = kept.path}};
    std::vector<mod_folder::Pack> versions;                   // the newest first

    // "GET workshop-subscription" is split at the space and scripted as "GET
    // /api/marketplace/workshop-subscription". The handlers keep `this`, so a Sails has to stay at
    // one address while its service runs.
    Sails() {
        for (const std::string action : {"GET workshop-subscription", "GET workshop-rollback-release",
                                         "POST workshop-download", "POST workshop-rollback-download",
                                         "POST workshop-download-complete"}) {
            const auto name = action.substr(action.find(' ') + 1);
            service.script(action.substr(0, action.find(' ')) + " /api/marketplace/" + name,
                           [this, name](const support::Asked& asked) { return answer(name, asked); });
        }
    }

    // Another `sail` gives other content and so another digest, while the texture's path stays the
    // same. The 60,000 bytes of `cloth` are not named in rt64.json.
    static std::string archive(std::string_view sail, std::string_view hash = "00000000000000a1") {
        const std::string textures =
            fmt::format(R"({{"textures":[{{"path":"sail.png","hashes":{{"rt64":"{}"}}}}]}})", hash);
        return make_zip({{"rt64.json", textures}, {"sail.png", std::string(sail)}, {"cloth", std::string(60'000, 'c')}});
    }
    // Answers the pack, with that number in its publication's id.
    mod_folder::Pack publish(int number, const std::string& content) {
        // Number 2 gives an id that ends in 000000000002, and version "2.0".
        const auto id = fmt::format("00000000-0000-4000-9000-{:012}", number);
        service.packages().keep(path(id), content);
        // The latest call counts as the newest, whatever its number: publishing 1 after 2 puts 1
        // in front.
        versions.insert(versions.begin(), {id, fmt::format("{}.0", number), sha256_hex(content), content.size()});
        tell();
        return versions.front();
    }
    // Both the stored archive and the address told to tests come from this path, so the two cannot
    // drift apart.
    static std::string path(std::string_view publication) {
        return fmt::format("/marketplace-builds/private/{}/{}.zip", listing, publication);
    }
    std::string address(const mod_folder::Pack& pack) const {
        return service.endpoints()->packages + path(pack.publication_id);
    }

    // What the service tells of the pack.
    support::Reply answer(const std::string& action, const support::Asked& asked) {
        json::Value data = json::Object{{"listingId", asked.field("listingId")},
                                        {"publicationId", asked.field("publicationId")}};
        // A GET carries the ids as fields, a POST has them in its body, which then replaces the
        // object built above.
        if (asked.method == "POST") data = json::read<json::Value>(asked.body).value();
        const auto answer = support::Workshop(file(), service.packages()).answer(action, data);
        return {answer ? 200 : 404, answer ? json::compact(*answer) : "{}"};
    }

private:
    std::filesystem::path file() const { return kept / "workshop.json"; }
    // Writes the whole list anew in the order of `versions`, under a single listing.
    void tell() const {
        json::Array all;
        for (const auto& pack : versions) {
            auto version = std::get<json::Object>(json::free(pack));
            version.insert({{"listingId", listing}, {"format", "rt64-texture-v1"}, {"projectId", "zelda64"}});
            all.push_back(json::Object{{"version", std::move(version)}, {"requirements", nullptr}});
        }
        const json::Object about{
            {"listingId", listing}, {"storefrontPublicationId", listing}, {"projectId", "zelda64"}};
        const json::Value told = json::Array{json::Object{{"listing", about}, {"versions", std::move(all)}}};
        write_text(file(), json::compact(told));
    }
};

// A player who has the game, in a folder that keeps its mods.
struct Sailor : Profile {
    static constexpr char game[] = "Zelda64Raraduiled.exe";
    const files::Path root = folder / "zelda64", mods = root / "mods";

    Sailor() {
        write_program(root / game);
        write_text(root / "portable.txt", "");
        REQUIRE((*store.lock())->preferences->change([](auto& next) { next.settings.offline = false; }));
        play_from(root);
    }
    // Records where the game is but writes no program there. The parameter hides the member
    // `root`, so a test can point the same library entry at another folder.
    void play_from(const files::Path& root) {
        REQUIRE(library::put_library_entry(*(*store.lock())->library, {
            .game_id = "zelda64", .title = "Zelda 64: Raraduiled",
            .now = {.executable = root / game, .sha256 = std::string(64, 'a'), .working_directory = root}}));
    }
};

// The pack's file, as the game finds it.
inline std::string pack_in(const files::Path& mods) {
    // The name has the listing's id and not the publication's, so every version of the pack is
    // looked for under one name.
    return text_in(mods / fmt::format("tolvu-{}.rtz", Sails::listing));
}
