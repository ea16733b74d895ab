#pragma once
#include "marketplace/publishing/records.h"
#include "service/requests.h"
#include "uploads/uploads.h"

namespace publishing {

// A build on its way to the marketplace. The creator chooses its package first; then a page reserves the build with
// that size and digest, and has the package sent. One is kept, for the listing and the account that it was chosen for,
// as long as the launcher runs.
class BuildUploads {
    struct Selection { ListingTarget target; std::uint64_t owner; uploads::ZipPackage package; };
    struct Workspace {
        std::shared_ptr<const Selection> selection;
        std::optional<std::stop_source> ongoing;              // a package is chosen or sent: one at a time
    };

public:
    // The packages' private copies lie on the disk of `folder`.
    BuildUploads(Store& store, net::Client& client, shell::Shell& shell, files::Path folder)
        : store(store), client(client), shell(shell), folder(std::move(folder)) {}

    // Nothing when the player cancelled. Then, and after a refusal, the package before stays.
    Result<std::optional<uploads::SelectionView>> choose(const ListingTarget& target);
    // Tells the main window by `marketplace-build-upload-progress` {buildId, selectionId, bytesSent} how far it is.
    Result<> send(const ListingTarget& target, const std::string& build_id, const std::string& selection_id);
    // Ends what is done with the package. It is forgotten, unless it is to be kept.
    Result<> release(const std::string& selection_id, bool keeps_selection);

    // For a restart of the launcher: no package is chosen or sent while the answer is held. Refused while one is. The
    // lock may be taken while that of `Uploads` is held, but not the other way round.
    Result<Guarded<Workspace>::Locked> hold_for_restart();

private:
    struct Errand { account::Caller caller; std::stop_token stop; };
    template <class F> auto alone(F&& work) -> std::invoke_result_t<F, Errand&>;
    uploads::Check may_go_on(const Errand& errand);
    Result<> check_listing(Errand& errand, const ListingTarget& target);
    Result<> transfer(Errand& errand, const Selection& selection, const std::string& build_id);

    Store& store;
    net::Client& client;
    shell::Shell& shell;
    const files::Path folder;
    Guarded<Workspace> workspace{Rank::second_feature, "The build upload workspace is busy."};
};

}
