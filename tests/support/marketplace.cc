/*
 * Answers the marketplace's actions from one Known, which is read from marketplace.json at the
 * first question and then held in memory. answer() sorts the actions: changes go through change(),
 * which works on a copy, writes it to disk and only then puts it in place, while the others only
 * read. A build goes from reserve() through upload() to review(), which unpacks its package and
 * fills its recipe, and then to publish(). So a build that publish() gave a publication id has a
 * recipe too, and later code counts on that. New listings and builds go to the front, which
 * save_sources() needs.
 */
#include "support/marketplace.h"
#include "archive/package.h"
#include "base/clock.h"
#include "base/cursor.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/guards.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/project_media.h"
#include "support/replies.h"
#include <fmt/format.h>

namespace support {

using json::Array, json::Object, json::Value, json::defaulted, json::required, json::strict;

constinit const json::Record Marketplace::Listing::table = {"Listing", strict, {
    required("id", &Listing::id), required("revision", &Listing::revision), required("document", &Listing::document),
    required("evidence", &Listing::evidence)}};

// A build gets its publicationId and its recipe only later on its way, so both may be missing when
// it is read.
constinit const json::Record Marketplace::Build::table = {"Build", strict, {
    required("id", &Build::id), required("listingId", &Build::listing_id), required("version", &Build::version),
    required("archiveBytes", &Build::archive_bytes), required("archiveSha256", &Build::archive_sha256),
    required("state", &Build::state), defaulted("publicationId", &Build::publication_id),
    defaulted("recipe", &Build::recipe)}};

// What cannot be read with these tables makes begin() start again from the first contents, so a
// new member should be defaulted if kept folders are to stay readable.
constinit const json::Record Marketplace::Known::table = {"Known", strict, {
    required("listings", &Known::listings), required("builds", &Known::builds),
    defaulted("requests", &Known::requests)}};

namespace {

using files::OwnedFile, files::Path;

// The package limit is 128 times 1,048,576 bytes. The workspace itself does not change here, so
// its revision is a constant, which save_listing() expects back from the editor.
constexpr std::uint64_t largest_package = 134'217'728, workspace_revision = 1;
constexpr std::size_t most_sources = 30;

// One code for whatever is wrong with a build, so callers tell the cases apart by the text alone.
auto invalid(std::string text) { return fail(std::move(text), "build_invalid"); }

bool is_published(const Marketplace::Build& build) { return build.state == "preview-published"; }

// A build keeps its publication id when it is taken back, so the id alone does not make it a
// preview. The state check also turns away a build that was not published yet, whose empty id
// would match an empty question.
Marketplace::Build* find_preview(Marketplace::Known& known, const Value& data) {
    auto* build = find(known.builds, &Marketplace::Build::publication_id, given(data, "publicationId"));
    return build && is_published(*build) ? build : nullptr;
}

// --- What a package must have

const OwnedFile* find_program(const std::vector<OwnedFile>& files) {
    // Pairs compare by depth first and then by path, so the order of the files in the package does
    // not matter. With "data/a.exe" and "Kites.exe" the places are (1, "data/a.exe") and (0,
    // "Kites.exe"), and the second one wins.
    const auto place = [](const OwnedFile& file) {
        return std::pair(std::ranges::count(file.path, '/'), std::string_view(file.path));
    };
    const OwnedFile* nearest = nullptr;
    for (auto& file : files)
        if (ascii_lower(Path(file.path).extension().native()) == ".exe" && (!nearest || place(file) < place(*nearest)))
            nearest = &file;
    // Null when no file ends in ".exe", in whatever case the ending is written.
    return nearest;
}

Result<std::string> architecture_of(const Path& program) {
    TRY(files::validate_windows_executable(program));
    // The six bytes more are for headers that start right at 1,048,576: four bytes of signature,
    // then two of machine type. A shorter file leaves zeros at the end of the buffer.
    std::string start(1'048'576 + 6, '\0');                   // the headers lie no further behind
    std::ifstream(program, std::ios::binary).read(start.data(), std::streamsize(start.size()));
    // A Windows program has the place of its PE headers as a 32-bit number at byte 60, and the
    // machine type follows the four bytes of their signature. If byte 60 says 128, the type is at
    // 132. The validation above has to come first, as substr() throws when the place lies behind
    // the buffer.
    const auto headers = Cursor(std::string_view(start).substr(60)).number<std::uint32_t>();
    const auto machine = Cursor(std::string_view(start).substr(headers + 4)).number<std::uint16_t>();
    if (machine == 0x14c) return "x86";
    if (machine == 0x8664) return "x64";
    return fail("The program is not for Windows on x86 or x64.");
}

// Unpacks the package into the folder and describes what came out. This becomes the build's
// recipe, so the member names here are the ones that build_row(), library_row() and save_sources()
// look for later. The caller clears the folder before and after.
Result<Object> review_files(const Path& package, const Path& folder) {
    const auto files = TRY(archive::extract_zip_package(package, folder, {}, {5'000, 536'870'912}));
    const OwnedFile* program = find_program(files);
    if (!program) return fail("There is no Windows program in this package.");
    const std::string architecture = TRY(architecture_of(folder / program->path));
    // The sum of the unpacked files, not the size of the archive, which the build has as
    // archive_bytes.
    std::uint64_t bytes = 0;
    for (auto& file : files) bytes += file.bytes;
    return Object{{"architecture", architecture},
                  {"launchPath", program->path},
                  {"launchSha256", program->sha256},
                  {"fileCount", std::uint64_t{files.size()}},
                  {"expandedBytes", bytes}};
}

// --- What is told

Object workspace() {
    return {{"profile", Object{{"status", "active"}}},
            {"workspace", Object{{"id", own_space.id},
                                 {"ownerStatus", "active"},
                                 {"state", "active"},
                                 {"moderationHold", false},
                                 {"ownershipRevision", workspace_revision},
                                 {"revision", workspace_revision}}}};
}

Array listings(const Marketplace::Known& known) {
    Array all;
    for (auto& one : known.listings)
        all.push_back(Object{{"id", one.id}, {"title", given(one.document, "title")}, {"revision", one.revision}});
    return all;
}

// A listing without originalData is told like one that requires none: the null value has no
// "required" that is true, so the answer is false.
Value original_data(const Marketplace::Listing& listing) {
    const Value* written = listing.document.find("originalData");
    const Value told = written ? *written : Value();
    return Object{{"required", told.has("required", true)},
                  {"instructions", given(told, "instructions")},
                  {"sourceUrl", given(told, "sourceUrl")}};
}

Value build_row(const Marketplace::Build& build) {
    // Before the build is submitted its recipe is empty, and the editor gets null for these
    // members instead of an error.
    const auto reviewed = [&](const char* member) {
        const auto found = build.recipe.find(member);
        return found == build.recipe.end() ? Value() : found->second;
    };
    // The publication id is told only while the preview is offered. After it is taken back this is
    // null, though the build still has the id and gets the same one when it is published again.
    return Object{{"buildId", build.id},
                  {"version", build.version},
                  {"state", build.state},
                  {"architecture", reviewed("architecture")},
                  {"launchPath", reviewed("launchPath")},
                  {"publicationId", is_published(build) ? Value(build.publication_id) : Value()}};
}

Object recipe_of(const Marketplace::Build& build, const std::string& account_key) {
    Object recipe{{"accountKey", account_key},
                  {"listingId", build.listing_id},
                  {"publicationId", build.publication_id},
                  {"buildId", build.id},
                  {"version", build.version},
                  {"archiveBytes", build.archive_bytes},
                  {"archiveSha256", build.archive_sha256}};
    // The members that review() found are added to those above. insert() does not replace a member
    // that is there, so the build's own id, version and digest would win over one of the same name
    // in the recipe.
    recipe.insert(build.recipe.begin(), build.recipe.end());
    return recipe;
}

Object whole_listing(const Marketplace::Listing& listing) {
    return {{"listing", Object{{"id", listing.id},
                               {"spaceId", own_space.id},
                               {"archived", false},
                               {"revision", listing.revision},
                               {"document", listing.document},
                               {"evidence", listing.evidence}}}};
}

// Keeps the order of known.builds, so the newest build is the first row.
Object builds_of(const Marketplace::Listing& listing, const Marketplace::Known& known) {
    Array builds;
    for (auto& build : known.builds) if (build.listing_id == listing.id) builds.push_back(build_row(build));
    return {{"listing", Object{{"listingId", listing.id},
                               {"spaceId", own_space.id},
                               {"listingRevision", listing.revision},
                               {"ownershipRevision", workspace_revision},
                               {"canReserve", true}}},
            {"builds", std::move(builds)}};
}

// Only for a build with a recipe, as at() throws when a member is missing. library() sees to this
// by asking for published builds alone.
Value library_row(const Marketplace::Build& build, const std::string& title, const std::string& account_key) {
    const Value& original_data = build.recipe.at("originalData");
    return Object{{"title", title},
                  {"instructions", given(original_data, "instructions")},
                  {"target", Object{{"accountKey", account_key},
                                    {"listingId", build.listing_id},
                                    {"publicationId", build.publication_id},
                                    {"architecture", build.recipe.at("architecture")},
                                    {"archiveBytes", build.archive_bytes},
                                    {"version", build.version},
                                    {"originalDataRequired", original_data.has("required", true)}}}};
}

Array library(const Marketplace::Known& known, const std::string& account_key) {
    Array previews;
    for (auto& build : known.builds) {
        // The listing is looked up for each build, also for those that are not published, and is
        // used without a check. So no listing may go while a build names it. reserve() refuses a
        // build for an unknown listing, and nothing here removes one.
        const auto& listing = *find(known.listings, &Marketplace::Listing::id, build.listing_id);
        if (is_published(build)) previews.push_back(library_row(build, given(listing.document, "title"), account_key));
    }
    return previews;
}

// Players may have saves of previews that are not offered any more, too.
Array save_sources(const std::vector<Marketplace::Build>& builds, const Marketplace::Build& newest) {
    // The newest build must be an element of this very vector and not a copy, because the loop
    // starts at the address behind it. New builds go to the front, so what follows is older. Only
    // builds of the same listing and architecture count, since a publication id shows that they
    // were once offered. With builds C, B, A of one listing, all published and all x64, asking for
    // B gives A alone.
    Array sources;
    for (const auto* build = &newest + 1; build != builds.data() + builds.size(); ++build)
        if (build->listing_id == newest.listing_id && !build->publication_id.empty() && sources.size() < most_sources &&
            build->recipe.at("architecture") == newest.recipe.at("architecture"))
            sources.push_back(Object{{"publicationId", build->publication_id},
                                     {"buildId", build->id},
                                     {"version", build->version},
                                     {"archiveSha256", build->archive_sha256},
                                     {"launchPath", build->recipe.at("launchPath")}});
    return sources;
}

}

// Starts with a slash, as the store's paths do here. upload() takes it off for the uploadPath.
// Both ids are part of the path, so two builds do not share a package.
std::string Marketplace::Build::package() const {
    return fmt::format("/marketplace-builds/private/{}/{}.zip", listing_id, id);
}

// The store is kept as a reference and has to outlive the marketplace. Nothing is read yet: that
// waits for the first answer().
Marketplace::Marketplace(Path folder, Path beginning, const PackageStore& packages)
    : folder(std::move(folder)), beginning(std::move(beginning)), packages(packages) {}

// The packages that it begins with are kept as well: the next build may offer others in their place.
Result<> Marketplace::begin() {
    // A folder that was used before wins over the first contents, so these are taken only when no
    // kept file can be read.
    if (auto kept = json::read<Known>(text_in(folder / "marketplace.json"))) {
        known = std::move(*kept);
        return {};
    }
    // Without readable first contents the marketplace starts empty, and that is no error.
    Known first = json::read<Known>(text_in(beginning)).value_or(Known());
    for (Build& build : first.builds) {
        // The package is kept before the review, which finds it through the same store. The recipe
        // is then made from the package itself, whatever the first contents say. One package that
        // fails ends begin() without a Known, and the next question tries again.
        packages.keep(build.package(), text_in(packages.find(build.package())));
        build.recipe = TRY(review(build, first));
    }
    return keep(std::move(first));
}

Result<> Marketplace::keep(Known next) {
    // The new text goes to a file beside the old one and then takes its place. Memory follows only
    // after that, so when writing fails both the file and the answers stay as they were.
    const Path file = folder / "marketplace.json";
    if (files::make_folders(folder) || files::replace(file, json::indented(next), Path(file) += ".tmp"))
        return fail("The marketplace could not be kept.", "not_kept");
    known = std::move(next);
    return {};
}

// Compares the package with what was announced, unpacks it and gives back the recipe. It changes
// no build: the caller puts the result in place. The size is compared before the digest, so a
// package of another length is refused without reading it whole.
Result<Object> Marketplace::review(const Build& build, const Known& all) const {
    const Path package = packages.find(build.package()), unpacked = folder / "unpacked";
    if (!std::filesystem::is_regular_file(package)) return fail("The package has not arrived yet.", "upload_missing");
    if (std::filesystem::file_size(package) != build.archive_bytes ||
        files::sha256_file(package) != build.archive_sha256)
        return invalid("This is not the package that was announced.");
    // Files left behind by a review that was cut short would otherwise lie among the new ones. The
    // folder is cleared again after the review, before its outcome is looked at, so a refused
    // package leaves nothing there either.
    files::remove_tree(unpacked);
    files::make_folders(folder);
    auto found = review_files(package, unpacked);
    files::remove_tree(unpacked);
    // Each reason why a package cannot be played gets the code "build_invalid" here and keeps its
    // own text.
    if (!found) return invalid(found.error().text);
    (*found)["originalData"] = original_data(*find(all.listings, &Listing::id, build.listing_id));
    return found;
}

Marketplace::Answer Marketplace::answer(std::string_view action, const Value& data, const std::string& account_key) {
    if (!known) TRY(begin());
    // These five are written down and need a requestKey. A new action that changes something has
    // to be listed here, or it would not reach change().
    const bool changes = is_one_of(action, {"listing-save", "build-reserve", "build-submit", "preview-publish",
                                            "preview-unpublish"});
    // Changes and links must name the account that is connected now. A page that still shows
    // another account is refused before anything is looked up.
    if ((changes || is_one_of(action, {"build-upload-token", "preview-download"})) &&
        given(data, "accountKey") != account_key)
        return fail("The connected account changed.", "account_changed");
    if (changes) return change(action, data);
    if (action == "build-upload-token") return upload(data);
    if (is_one_of(action, {"preview-installation", "preview-download", "preview-save-sources"}))
        return preview(action, data, account_key);
    Object found = TRY(look_up(action, data, account_key));
    // Answers to questions also tell of the account. Changes return earlier and go without these
    // members, so that a repeated change gets exactly the stored answer.
    found.insert({{"accountKey", account_key}, {"connected", true}, {"needsCommunityGrant", false}});
    return found;
}

// --- Changes

Marketplace::Answer Marketplace::change(std::string_view action, const Value& data) {
    // The body is hashed with its requestKey and accountKey still in it, so the same change under
    // a new key has another hash.
    const std::string key = given(data, "requestKey"),
                      hash = sha256_hex(fmt::format("{}\n{}", action, json::compact(data)));
    // A repeated request is answered from the record and not carried out again, so sending it
    // twice does not make two listings.
    if (const auto done = known->requests.find(key); done != known->requests.end()) {
        if (done->second.has("requestHash", hash)) return done->second;
        return fail("Another change was made with this key.", "request_changed");
    }
    // All work is done on a copy. If carry_out() or keep() fails, the copy is dropped and the
    // request is not recorded, so the same key can be tried again, for example after the package
    // has arrived.
    Known next = *known;
    Object done = TRY(carry_out(action, data, next));
    done["action"] = std::string(action);
    done["requestHash"] = hash;
    // The answer is recorded in the same copy as the change itself. One write keeps both, and
    // there is never a change on disk without its answer.
    next.requests[key] = done;
    TRY(keep(std::move(next)));
    return done;
}

Result<Object> Marketplace::carry_out(std::string_view action, const Value& data, Known& next) const {
    if (action == "listing-save") return save_listing(data, next);
    if (action == "build-reserve") return reserve(data, next);
    if (action == "preview-unpublish") {
        Build* preview = find_preview(next, data);
        if (!preview) return missing();
        preview->state = "preview-unpublished";
        return Object{{"state", preview->state}};
    }
    // The rest is about one build. The pointer is into the copy, so what is set through it is kept
    // only if change() gets to the end.
    Build* build = find(next.builds, &Build::id, given(data, "buildId"));
    if (!build) return missing();
    if (action == "preview-publish") return publish(*build);
    // A build with a recipe was submitted before and is not reviewed again. Its state stays as
    // well, so a late second submit does not take a published preview back. The state is set after
    // the review, which leaves by TRY when it fails.
    if (build->recipe.empty()) {
        build->recipe = TRY(review(*build, next));
        build->state = "build-submitted";
    }
    return Object{{"state", "build-submitted"}};
}

Result<Object> Marketplace::publish(Build& build) {
    if (build.recipe.empty()) return invalid("Submit this build first.");
    // Players' saves and installations name the publication id, so a build that comes back after
    // it was taken back must have its old one.
    if (build.publication_id.empty()) build.publication_id = Uuid::random().text();
    build.state = "preview-published";
    return Object{{"state", build.state}, {"publicationId", build.publication_id}};
}

Result<Object> Marketplace::save_listing(const Value& data, Known& next) {
    const Value *document = data.find("document"), *evidence = data.find("evidence");
    if (!document || !evidence || given(*document, "title").empty())
        return fail("Give the listing a title.", "listing_invalid");
    const std::string id = given(data, "listingId");
    Listing* listing = find(next.listings, &Listing::id, id);
    // An empty listingId asks for a new listing. One that is not empty must exist, so a mistyped
    // id is refused and does not make a new listing.
    if (given(data, "spaceId") != own_space.id || (!listing && !id.empty())) return missing();
    // A revision that is missing counts as a wrong one. With the listing at 1, a save that names 1
    // makes it 2, and a second save that still names 1 is refused, so it cannot write over the
    // first.
    if (data.whole("spaceRevision") != workspace_revision || (listing && data.whole("revision") != listing->revision))
        return fail("This listing was changed elsewhere.", "revision_changed");
    // The pointer is the one that insert() returns, as older ones may not hold after it. A new
    // listing begins at revision 0 and leaves here with 1. An edited one keeps its place in the
    // list.
    if (!listing) listing = &*next.listings.insert(next.listings.begin(), {.id = Uuid::random().text()});
    listing->document = *document;
    listing->evidence = *evidence;
    ++listing->revision;
    return Object{{"state", "draft"}, {"draftNumber", listing->revision}, {"listingId", listing->id}};
}

Result<Object> Marketplace::reserve(const Value& data, Known& next) {
    const std::string listing_id = given(data, "listingId"), version = given(data, "version"),
                      sha256 = given(data, "archiveSha256");
    // A size that is missing or no whole number counts as 0.
    const std::uint64_t bytes = data.whole("archiveBytes").value_or(0);
    if (!find(next.listings, &Listing::id, listing_id)) return missing();
    // The version has to come out of check_text() unchanged, so text that would need trimming or
    // cutting is refused instead of being quietly altered.
    if (version.empty() || check_text(version, 80) != version)
        return invalid("Give the build a version of up to 80 characters.");
    if (bytes > largest_package || !is_sha256_text(sha256)) return invalid("A package has up to 128 MiB.");
    const Build build{.id = Uuid::random().text(), .listing_id = listing_id, .version = version,
                      .archive_bytes = bytes, .archive_sha256 = sha256};
    // At the front, which is what makes the lists and save_sources() go from new to old. The state
    // told below is the default, "upload-pending".
    next.builds.insert(next.builds.begin(), build);
    return Object{{"state", build.state}, {"buildId", build.id}};
}

Marketplace::Answer Marketplace::upload(const Value& data) {
    const Build* build = find(known->builds, &Build::id, given(data, "buildId"));
    if (!build || build->listing_id != given(data, "listingId")) return missing();
    // The link is bound to the announced size and digest and holds for five minutes. Asking again
    // signs a new one.
    const auto link =
        packages.sign(build->package(), build->archive_bytes, build->archive_sha256, std::chrono::minutes(5));
    return Object{{"buildId", build->id},
                  {"uploadPath", build->package().substr(1)},
                  {"archiveBytes", build->archive_bytes},
                  {"archiveSha256", build->archive_sha256},
                  {"uploadUrl", link.address},
                  {"expiresAt", date_time(link.expires_at)}};
}

// --- Questions

Marketplace::Answer Marketplace::preview(std::string_view action, const Value& data, const std::string& account_key) {
    // A preview that was taken back is missing for all three actions, even for its save sources.
    // It can still be among the sources of a newer one.
    const Build* build = find_preview(*known, data);
    if (!build) return missing();
    if (action == "preview-save-sources")
        return Object{{"accountKey", account_key},
                      {"listingId", build->listing_id},
                      {"publicationId", build->publication_id},
                      {"architecture", build->recipe.at("architecture")},
                      {"sources", save_sources(known->builds, *build)}};
    Object recipe = recipe_of(*build, account_key);
    // The download has the same recipe as the installation and adds a link to it, so both describe
    // the same package.
    if (action == "preview-download") {
        const auto link = packages.sign(build->package(), build->archive_bytes, build->archive_sha256);
        recipe["downloadUrl"] = link.address;
        recipe["downloadExpiresAt"] = date_time(link.expires_at);
    }
    return recipe;
}

Result<Object> Marketplace::look_up(std::string_view action, const Value& data, const std::string& account_key) {
    if (action == "account") return Object();
    if (action == "spaces") return Object{{"spaces", Array{Object{{"id", own_space.id}, {"title", own_space.title}}}}};
    // A workspace with another id passes the lines below and ends as missing, as an unknown action
    // does.
    if (action == "workspace" && given(data, "id") == own_space.id) return workspace();
    if (action == "listings") return Object{{"listings", listings(*known)}};
    if (action == "preview-library") return Object{{"previews", library(*known, account_key)}};
    if (action == "request") {
        const auto done = known->requests.find(given(data, "key"));
        if (done == known->requests.end()) return fail("No such change has arrived.", "request_unknown");
        // The account's members are put into a copy, so the recorded answer stays as it was given.
        return std::get<Object>(done->second);
    }
    // The listing names itself by "id" in one question and by "listingId" in the other.
    const bool is_whole = action == "listing";
    const Listing* listing = find(known->listings, &Listing::id, given(data, is_whole ? "id" : "listingId"));
    if (!listing || !(is_whole || action == "builds")) return missing();
    return is_whole ? whole_listing(*listing) : builds_of(*listing, *known);
}

}
