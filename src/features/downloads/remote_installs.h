#pragma once
#include "base/workers.h"
#include "core/core.h"
#include "net/client.h"

// Installs that the player asks for on the website. This computer takes them up while it is offered there, and tells
// how far they are. Only what was reviewed for this launcher goes into the queue, whatever the website says.
namespace downloads {

// What the website answers to a change, and pages are told.
struct RemoteInstallView {
    bool enabled = false;
    std::optional<std::string> label;                         // this computer's name there
    std::optional<std::int64_t> until;                        // Unix ms
    std::optional<std::string> default_label;                 // to be proposed
    static const json::Record table;
};

class RemoteInstalls {
public:
    RemoteInstalls(Store& store, net::Client& client) : store(store), client(client) {}
    void work(std::stop_token stop);
    // Offers this computer on the website, or takes it back: here in any case, there if it can be told.
    Result<RemoteInstallView> configure(bool enabled, const std::string& label);
    Result<> look();                                          // what the work does again and again

private:
    // The website offers the newest release, which this computer may not know yet.
    Result<> look_up_release(const std::string& game, const std::string& tag);
    std::chrono::seconds pause() const;
    Store& store;
    net::Client& client;
    Guarded<std::monostate> configuring{Rank::feature, "Remote installs are busy."};
    std::map<std::string, std::chrono::steady_clock::time_point> looked_up;      // games, and when
    Bell bell;
};

RemoteInstallView remote_install_settings(const Core& core);

}
