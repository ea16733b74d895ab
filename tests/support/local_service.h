#pragma once
#include "net/endpoints.h"
#include "support/package_store.h"
#include <map>
#include <vector>

namespace support {

struct SignIn;

// Stands in for the community web service, the host of public releases and the store of private packages. Tests start
// one for themselves and script what it answers; `local-service` is the same as a program.
//
//     TemporaryFolder folder;
//     LocalService service({folder.path});
//     net::Client client(service.endpoints());
//     service.script("POST /api/native/token", {503, "{}"});
class LocalService {
public:
    struct Options {
        std::filesystem::path folder;                         // keeps its port, authority and sign-ins; must be there
        // OWNER/PROJECT/TAG/FILE: published releases, the newest tag by name first. A `release.json` beside the files
        // can say `name`, `body`, `published_at`, `prerelease` and `gameId`, by which the website installs it.
        // HOST/PATH: what another host offers, the store of private packages among them.
        std::filesystem::path releases = {};
        std::filesystem::path launcher = {};                  // a program that it offers as the launcher's newest release
        std::vector<std::string> hosts = {};                  // more hosts, or starts of paths, that it answers for
        net::Endpoints endpoints = {};                        // what the launcher is told otherwise
        std::size_t pace = 0;                                 // at which releases come and media go, in bytes a second
        bool keeps_log = true;                                // for `asked`
    };
    explicit LocalService(Options options);
    ~LocalService();

    std::shared_ptr<const net::Endpoints> endpoints() const { return own_endpoints; }

    // What it answers from now on to "GET /api/hub/profile" or "GET https://api.github.com/repos/…".
    void script(std::string what, WebServer::Handler answer);
    void script(std::string what, Reply answer);
    void unscript(const std::string& what);
    Reply answer(const Asked& asked);                         // as it would answer now
    std::vector<Asked> asked(std::string_view what = {}) const;               // so far, in order

    // The player's click on the sign-in page that `link` opens: where it sends the browser.
    std::string approve(std::string_view link);
    const PackageStore& packages() const;

private:
    struct State;
    const std::unique_ptr<State> state;
    std::shared_ptr<net::Endpoints> own_endpoints;
    std::unique_ptr<WebServer> server;
};

}
