#pragma once
#include "core/core.h"
#include "marketplace/publishing/records.h"
#include "uploads/uploads.h"

namespace publishing {

// A build on its way to the marketplace. The creator chooses its package first; then a page reserves the build with that
// size and digest, and has it sent. One package is kept, for the listing and the account that it was chosen for, as long
// as the launcher runs.
class BuildUploads {
public:
    BuildUploads(Store& store, net::Client& client, shell::Shell& shell, const files::Path& folder)
        : store(store), client(client), shell(shell), folder(folder) {}

    // Nothing when the player cancelled; then the package before stays, as after a refusal.
    Result<std::optional<uploads::SelectionView>> choose(const ListingTarget& target, std::stop_token stop);
    // Tells the main window how far it is, by `marketplace-build-upload-progress`. The package stays chosen.
    Result<> send(const ListingTarget& target, const std::string& build_id, const std::string& selection_id,
                  std::stop_token stop);
    // Ends what is done with the package, and forgets it, unless it is to be kept.
    Result<> release(const std::string& selection_id, bool keeps_selection);

private:
    // What a page's call works with: the account that called, and what ends the work.
    struct Action { community::Caller caller; std::stop_source stop; };
    struct Selection { ListingTarget target; std::uint64_t owner; uploads::ZipPackage package; };
    struct Workspace {
        std::shared_ptr<const Selection> selection;
        std::optional<std::stop_source> action;               // one at a time
    };

public:
    // For a restart of the launcher: no package is chosen or sent while the answer is held. Refused while one is. Its
    // lock may be taken while that of `Uploads` is held, but not the other way round.
    using Held = Guarded<Workspace>::Locked;
    Result<Held> hold_for_restart();

private:
    Store& store;
    net::Client& client;
    shell::Shell& shell;
    const files::Path folder;                                 // on whose disk the package's private copy lies
    Guarded<Workspace> workspace{Rank::second_feature, "The build upload workspace is busy."};
};

}
