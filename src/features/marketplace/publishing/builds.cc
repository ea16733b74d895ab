/*
 * Lets a creator choose a build package and sends it to the place that the marketplace service
 * names for a reserved build. Choosing checks the listing, inspects the picked file and stores it
 * as the one selection in the workspace; sending takes that selection, asks for an upload place,
 * compares the reservation with the file and transfers the private copy. Both run through `alone`,
 * which admits one such action at a time and gives it a stop token. Releasing a selection takes
 * the same workspace lock, and stops a running action by way of the stop source kept there.
 */
#include "marketplace/publishing/builds.h"
#include "base/text.h"
#include "downloads/signed_links.h"
#include "shell/configuration.h"
#include <fmt/format.h>

namespace publishing {
namespace {

using account::service_refusal, account::account_changed_listing_error;

std::unexpected<Error> refuse_upload(const char* code, const char* sentence) {
    return std::unexpected(service_refusal(code, sentence));
}

Result<std::optional<files::Path>> pick_package(shell::Shell& shell, bool is_texture_pack) {
    constexpr const char* not_local = "Choose a package stored on this computer.";
    if (!is_texture_pack)
        return shell.pick({.title = "Choose Windows build ZIP",
                           .filters = {{"ZIP archives", {"zip"}}},
                           .not_local = not_local});
    auto path = TRY(shell.pick({.title = "Choose Workshop texture pack",
                                .filters = {{"RT64 texture packs", {"rtz"}}},
                                .not_local = not_local}));
    // A cancelled dialog gives no path and skips this test. The dialog's filter is not relied
    // upon: the extension is compared again here, so "PACK.RTZ" passes and "pack.zip" is refused.
    if (path && !same_ignoring_ascii_case(path->extension().native(), ".rtz"))
        return fail("Choose an RT64 texture pack with the .rtz extension.");
    return path;
}

// Whether the service expects exactly this file.
bool is_reserved(const json::Value& answer, const std::string& build_id, const uploads::Blob& blob,
                 const std::string& sha256) {
    // All four fields have to agree. The size and digest come from the package that was inspected,
    // so a reservation made for another file is refused before any bytes are sent.
    return answer.has("buildId", build_id) && answer.has("uploadPath", blob.pathname) &&
           answer.whole("archiveBytes") == blob.size && answer.has("archiveSha256", sha256);
}

// Where the service wants the package: at an address that it has signed, or in the outside store.
using Place = std::variant<std::string, uploads::BlobCredentials>;

Result<Place> approved_place(const net::Endpoints& endpoints, const json::Value& answer, const uploads::Blob& blob,
                             const std::string& sha256) {
    // An `uploadUrl` decides the case: when it is there, the link must be approved for this path,
    // size and digest, and a `clientToken` in the same answer is not tried as a second choice. The
    // token is read only when there is no link.
    const auto *url = answer.find<std::string>("uploadUrl"), *expiry = answer.find<std::string>("expiresAt");
    if (!url) {
        const auto* token = answer.find<std::string>("clientToken");
        if (!token) return fail("The private upload token is unavailable.");
        return TRY(uploads::check_client_token(*token, blob));
    }
    if (downloads::approve_upload_url(endpoints, *url, expiry ? *expiry : "", blob.pathname, {blob.size, sha256}))
        return *url;
    return fail("The private upload link is invalid or expired.");
}

Result<> put_package(const uploads::Sending& sending, const Place& place, const uploads::Blob& blob,
                     const files::File& package) {
    // `Place` has just two alternatives, so when it is not a link, `std::get` finds the
    // credentials and cannot throw.
    if (const auto* url = std::get_if<std::string>(&place))
        return uploads::put_zip_to_link(sending, *url, blob, package);
    return uploads::put_blob(sending, std::get<uploads::BlobCredentials>(place), blob, package);
}

}

// Does the work for the account that called, while no other build file is worked on.
template <class F> auto BuildUploads::alone(F&& work) -> std::invoke_result_t<F, Errand&> {
    const auto caller = TRY(account::community_caller(store));
    if (!caller.token) return std::unexpected(account_changed_listing_error());
    // The copy put into the workspace shares its stop state with this source, so a stop requested
    // there reaches the token in the errand.
    std::stop_source stop;
    auto now = TRY(workspace.lock());
    if (now->ongoing) return fail("Wait for the current build file action to finish.");
    now->ongoing = stop;
    // The lock is given up before the work begins, because the work takes it again to read or
    // store the selection, and `release` needs it to stop the work. From here on `ongoing` alone
    // keeps a second action out.
    now.release();
    struct End {
        Guarded<Workspace>& workspace;
        // Runs on every way out of `alone`, early errors included. Without it, a failed action
        // would leave `ongoing` set and the next one would be refused.
        ~End() { if (auto now = workspace.lock()) (*now)->ongoing.reset(); }
    } end{workspace};
    Errand mine{caller, stop.get_token()};
    return work(mine);
}

uploads::Check BuildUploads::may_go_on(const Errand& errand) {
    // The returned check refers to the errand and to this object, so it may be used only while
    // `alone` is still running the work. A stop is looked at before the sign-in, so a cancelled
    // transfer is reported as cancelled even if the player has signed out as well.
    return [&]() -> Result<> {
        if (errand.stop.stop_requested())
            return refuse_upload("upload_cancelled", "Build transfer cancelled. The reservation is still available.");
        return account::ensure_signed_in(*TRY(store.lock()), errand.caller);
    };
}

// Whether the listing still is what the page shows, and takes a build.
Result<> BuildUploads::check_listing(Errand& errand, const ListingTarget& target) {
    json::Object data{{"listingId", target.listing_id}};
    if (target.format) data["format"] = *target.format;
    const auto answer = TRY(service::call_community_area(client, store, account::marketplace, errand.caller, "builds",
                                                           std::move(data)));
    // A wrong account or a missing connection is told apart from a listing that has merely moved
    // on: these end with the account error, while the comparison below answers `revision_changed`.
    if (!answer.has("accountKey", target.account_key) || !answer.has("connected", true) ||
        answer.has("needsCommunityGrant", true))
        return std::unexpected(account_changed_listing_error());

    const auto* listing = answer.find("listing");
    const auto* format = answer.find<std::string>("format");
    // Both revisions must equal those that the page holds, so an edit or a change of ownership
    // since then is refused. The format has to match in its absence too: a target without one does
    // not fit an answer that names one.
    const bool is_current = listing && listing->has("listingId", target.listing_id) &&
                            listing->has("spaceId", target.space_id) &&
                            listing->whole("listingRevision") == target.listing_revision &&
                            listing->whole("ownershipRevision") == target.ownership_revision &&
                            listing->has("canReserve", true) &&
                            (format ? std::optional(*format) : std::nullopt) == target.format;
    if (is_current) return {};
    return refuse_upload("revision_changed", "Check the listing and workspace approvals before choosing a package.");
}

Result<std::optional<uploads::SelectionView>> BuildUploads::choose(const ListingTarget& target) {
    if (!target.is_valid()) return fail("Check the current listing before choosing a ZIP.");
    return alone([&](Errand& errand) -> Result<std::optional<uploads::SelectionView>> {
        TRY(check_listing(errand, target));
        const auto path = TRY(pick_package(shell, target.format.has_value()));
        if (!path) return std::nullopt;
        auto package = TRY(uploads::inspect_zip_package(*path, folder, may_go_on(errand)));
        TRY(check_listing(errand, target));                   // reading the file may have taken a while

        // The view is filled before the package is moved into the selection, since its id and info
        // could not be relied on afterwards.
        uploads::SelectionView view{package.id, package.info, {}};
        auto selection = std::make_shared<const Selection>(target, errand.caller.identity, std::move(package));
        // The workspace is written only in this last step, which is how a cancelled dialog or a
        // failed check leaves the earlier selection in place. The owner stored with it lets `send`
        // refuse the package after a change of account.
        TRY(workspace.lock())->selection = std::move(selection);
        return view;
    });
}

Result<> BuildUploads::send(const ListingTarget& target, const std::string& build_id, const std::string& selection_id) {
    if (!target.is_valid() || !is_canonical_uuid(build_id) || !is_canonical_uuid(selection_id))
        return fail("Choose the current build reservation and ZIP.");
    return alone([&](Errand& errand) -> Result<> {
        // Copies the shared pointer under the lock. The transfer then keeps the package alive by
        // itself, even when `release` forgets the selection in the meantime.
        const auto selection = TRY(workspace.read([](const Workspace& now) { return now.selection; }));
        if (!selection || selection->package.id != selection_id || selection->target != target ||
            selection->owner != errand.caller.identity)
            return refuse_upload("build_selection_changed",
                                 "Reselect the original package for this listing and account.");
        return transfer(errand, *selection, build_id);
    });
}

Result<> BuildUploads::transfer(Errand& errand, const Selection& selection, const std::string& build_id) {
    const auto check = may_go_on(errand);
    TRY(check());
    // The request's data is the target's own fields with the build id added, so the service is
    // asked about the same listing and revisions that the package was chosen for.
    auto data = json::free(selection.target);
    std::get<json::Object>(data)["buildId"] = build_id;
    const auto reservation = account::for_same_caller(store, errand.caller, account_changed_listing_error, [&] {
        return service::send_community_request(client, account::marketplace_packages,
                                                 {.action = "build-upload-token",
                                                  .data = data,
                                                  .session = errand.caller.token,
                                                  .stop = errand.stop});
    });
    // The result of the request is opened only after this check, so that a cancellation or a
    // sign-out is reported as such and not as a failed request.
    TRY(check());                                             // says best why it ended
    const json::Value answer = TRY(reservation);

    const uploads::FileInfo& file = selection.package.info;
    // The path is worked out here from the listing and build ids and not taken from the answer.
    // `is_reserved` then requires the service to name the same one.
    const uploads::Blob blob{fmt::format("marketplace-builds/private/{}/{}.zip", selection.target.listing_id, build_id),
                             file.mime, file.size_bytes};
    if (!is_reserved(answer, build_id, blob, file.sha256))
        return refuse_upload("build_file_changed", "This package does not match the reserved size and SHA-256.");
    const Place place = TRY(approved_place(client.endpoints(), answer, blob, file.sha256));

    const auto tell = [&, told = std::uint64_t(0)](std::uint64_t sent) mutable {
        // Whole percents, rounded down, keep the events to at most one per percent. With 2,000
        // bytes, 19 sent gives 0 and is not told, 20 gives 1 and is, and 39 still gives 1 and is
        // skipped.
        const std::uint64_t percent = sent * 100 / blob.size;
        if (percent <= told) return;
        told = percent;
        const json::Value progress =
            json::Object{{"buildId", build_id}, {"bytesSent", sent}, {"selectionId", selection.package.id}};
        shell.emit("marketplace-build-upload-progress", json::compact(progress), shell::main_window.label);
    };
    const auto sent = put_package({client, check, tell, errand.stop}, place, blob, selection.package.copy);
    // The check goes before the result of the transfer, so a stop or a changed sign-in is what the
    // caller hears, even if the bytes had all been sent. Otherwise a failed transfer is answered
    // as unconfirmed, since the package may have arrived although the reply did not.
    TRY(check());
    if (sent) return {};
    return refuse_upload("upload_unconfirmed",
                         "The transfer was not confirmed. Check whether the package arrived before retrying.");
}

Result<> BuildUploads::release(const std::string& selection_id, bool keeps_selection) {
    auto now = TRY(workspace.lock());
    // An id that is not the current one counts as done. A late release of an older package
    // therefore neither stops the present work nor drops the present selection.
    if (!now->selection || now->selection->package.id != selection_id) return {};
    // This only asks for the stop. `ongoing` stays set until `alone` returns, so a new choice or
    // transfer is refused until the old one has wound down.
    if (now->ongoing) now->ongoing->request_stop();
    if (!keeps_selection) now->selection.reset();
    return {};
}

Result<Guarded<BuildUploads::Workspace>::Locked> BuildUploads::hold_for_restart() {
    auto now = TRY(workspace.lock());
    if (now->ongoing) return fail("Finish or cancel the Marketplace build upload before restarting.");
    // The lock itself is the answer. `alone` has to take it before it can set `ongoing`, so no
    // action can begin between the test above and the restart.
    return now;
}

}
