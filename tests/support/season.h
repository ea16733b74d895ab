/*
 * Plays the marketplace's preview service for a test. Packages are put into a map by publication
 * id and their zips are handed to a local HTTP service, whose scripted answers read the map each
 * time they are asked. So a change to an entry shows in the next answer, with no need to publish
 * again. One mutex guards the map between the test and the answers. A preview has to be offered
 * before it is asked for, because the answers look it up and do not create it.
 */
#pragma once
#include "base/clock.h"
#include "base/digest.h"
#include "json/read.h"
#include "marketplace/previews/records.h"
#include "support/folder.h"
#include "support/local_service.h"
#include "support/zip.h"
#include <fmt/format.h>
#include <mutex>

// The previews of a game to come, as a test publishes them.
class Season {
public:
    static constexpr char listing[] = "00000000-0000-4000-8000-000000000001";
    // What the store and the marketplace tell of one. A test may change any of it, at any moment.
    struct Preview { previews::Recipe recipe; std::string package; };

    Season() {
        answer("GET", "preview-installation", [this](auto& preview) { return json::free(preview.recipe); });
        answer("POST", "preview-download", [this](auto& preview) {
            json::Value ticket = json::free(preview.recipe);
            // The link is signed anew for each request, from the recipe as it stands at that
            // moment. A ticket is the recipe's own members with these two added.
            const support::SignedLink link = sign(preview);
            auto& members = std::get<json::Object>(ticket);
            members["downloadUrl"] = link.address;
            members["downloadExpiresAt"] = date_time(link.expires_at);
            return ticket;
        });
        answer("GET", "preview-save-sources", [this](auto& preview) {
            previews::History history{.account_key = preview.recipe.account_key,
                                      .listing_id = listing,
                                      .publication_id = preview.recipe.publication_id,
                                      .architecture = preview.recipe.architecture};
            // Walks the whole map without locking, because the caller in `answer` already holds
            // the mutex. It is not recursive, so locking here would hang.
            for (auto& [id, other] : published)
                history.sources.push_back({id, other.recipe.build_id, other.recipe.version, other.recipe.archive_sha256,
                                           other.recipe.launch_path});
            return json::free(history);
        });
    }

    // The first member is the program. Answers what pages name the preview by.
    previews::Target publish(int number, const std::vector<ZipMember>& members) {
        // `at(0)` throws when there are no members, so a package needs at least its program. The
        // expanded size below is the sum of the contents before they are zipped.
        previews::Recipe recipe{.launch_path = members.at(0).name,
                                .launch_sha256 = sha256_hex(members.at(0).content),
                                .file_count = members.size()};
        for (auto& member : members) recipe.expanded_bytes += member.content.size();
        return offer(number, {std::move(recipe), make_zip(members)});
    }
    // The same for a package whose recipe tells what is in it.
    previews::Target offer(int number, Preview preview) {
        // Identity, version, size and digest are overwritten here, whatever the caller put there;
        // launch path, file count and the like stay. Number 7 gives a publication ending in
        // 000000000007, a build with the same ending and version "7.0".
        previews::Recipe& recipe = preview.recipe;
        recipe.account_key = std::string(32, 'b');
        recipe.listing_id = listing;
        recipe.publication_id = fmt::format("00000000-0000-4000-9000-{:012}", number);
        recipe.build_id = fmt::format("00000000-0000-4000-a000-{:012}", number);
        recipe.architecture = "x64";
        recipe.version = fmt::format("{}.0", number);
        recipe.archive_bytes = preview.package.size();
        recipe.archive_sha256 = sha256_hex(preview.package);
        // The path is made of the build id, so this comes after the recipe is filled in. The
        // package is kept before the entry appears in the map, so that no ticket names a file that
        // is not there yet.
        service.packages().keep(path(preview), preview.package);
        change(recipe.publication_id, [&](Preview& known) { known = preview; });
        return {recipe.account_key, listing,         recipe.publication_id, recipe.architecture,
                recipe.archive_bytes, recipe.version, false};
    }
    void change(const std::string& publication_id, const std::function<void(Preview&)>& edit) {
        std::lock_guard lock(mutex);
        // An unknown id gets an empty preview to edit. The edit runs under the mutex and must not
        // call `change` itself or wait for one of the answers.
        edit(published[publication_id]);
    }
    support::SignedLink sign(const Preview& preview) {
        // Size and digest come from the recipe and not from the package, so a test that edits them
        // gets a link signed for the edited values.
        return service.packages().sign(path(preview), preview.recipe.archive_bytes, preview.recipe.archive_sha256);
    }
    static std::string path(const Preview& preview) {
        return fmt::format("/marketplace-builds/private/{}/{}.zip", listing, preview.recipe.build_id);
    }
    std::size_t downloads() const { return service.asked("POST /api/marketplace/preview-download").size(); }

    TemporaryFolder kept;
    std::function<void(std::string_view action)> before_answer = [](auto) {};

private:
    void answer(const std::string& method, const std::string& action, std::function<json::Value(const Preview&)> tell) {
        service.script(method + " /api/marketplace/" + action, [=, this](const support::Asked& asked) {
            // Called before the mutex is taken, so a test may change the previews from here, or
            // hold one answer back without blocking the others.
            before_answer(action);
            // A body that is not JSON counts as an empty object; the id is then looked for in the
            // request's query or form.
            const json::Value body = json::read<json::Value>(asked.body).value_or(json::Object());
            const auto* named = body.find<std::string>("publicationId");
            std::lock_guard lock(mutex);
            const Preview& preview = published.at(named ? *named : asked.field("publicationId"));
            return support::Reply{200, json::compact(tell(preview))};
        });
    }
    std::mutex mutex;
    std::map<std::string, Preview> published;                 // by publication

public:
    support::LocalService service{{.folder = kept.path}};     // ends first: it answers with all of these
};
