#include "app/folders.h"
#include "json/read.h"
#include "platform/processes.h"
#include "platform/runner.h"
#include "support/local_service.h"
#include <csignal>
#include <fmt/format.h>
#include <sys/prctl.h>
#include <unistd.h>

// The local service as a program, for a launcher that has been given no other one:
//
//     local-service [folder of releases]
//
// It points the launcher at itself, offers it a runner for the samples and the launcher that lies beside it as an update,
// says in one line where it is, and ends with the process that started it.
namespace {

using files::Path;

// Whether requests for the community service stay on this machine.
bool is_local(const net::Endpoints& endpoints) {
    auto community = *Address::parse(endpoints.community);
    auto* detour = endpoints.detour(community);
    return (detour ? std::string_view(*detour) : community.host).starts_with("127.0.0.1");
}

bool answers(std::shared_ptr<const net::Endpoints> endpoints) {
    const std::string address = endpoints->community + "/";
    return net::Client(std::move(endpoints)).send({.whole = net::Seconds(5)}, {.address = address}).has_value();
}

// Lets a newcomer play the sample, which is a shell script too. Every other Windows program still needs Wine. A runner
// that is named already stays.
Result<> offer_runner(const Path& configuration_folder) {
    const Path file = configuration_folder / "runner.json";
    if (files::kind_of(file) != files::Kind::missing) return {};
    const std::string script = R"sh([ "$(head -c 4 "$1")" = "MZ='" ] && exec sh "$@"; exec wine "$@")sh";
    const platform::Runner runner{{"/bin/sh", "-c", script, "runner"}, platform::Runner::Paths::wine};
    if (files::make_folders(configuration_folder) || files::replace(file, json::indented(runner), Path(file) += ".tmp"))
        return fail("Cannot write " + file.string());
    return {};
}

// What ends the service. Blocked before there are threads, so that only `sigwait` sees them.
sigset_t end_signals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (int signal : {SIGTERM, SIGINT, SIGHUP}) sigaddset(&signals, signal);
    return signals;
}

Result<> serve(const Path& releases) {
    const auto folders = TRY(app::Folders::find());
    TRY(offer_runner(folders.configuration));
    const Path file = folders.configuration / "endpoints.json",
               own_folder = folders.data.parent_path() / "tolvu-local-service";
    const auto configured = TRY(net::Endpoints::load(folders.configuration));
    const bool is_set = files::kind_of(file) != files::Kind::missing;
    if (is_set && (!is_local(*configured) || answers(configured))) {
        fmt::print("The launcher uses {}.\n", configured->community);
        return {};
    }

    if (files::make_folders(own_folder) || files::make_folders(folders.configuration))
        return fail("Cannot create its folders.");
    // A good connection's pace, so that a download can be watched.
    support::LocalService service({.folder = own_folder, .releases = releases,
                                   .launcher = platform::own_program().parent_path() / "quellspire-rarozuv",
                                   .endpoints = *configured, .pace = 2'500'000, .keeps_log = false});
    if (files::replace(file, json::indented(*service.endpoints()), Path(file) += ".tmp"))
        return fail("Cannot write " + file.string());
    fmt::print("The local service answers at {0}, and {0}/installs installs games here.\n", service.endpoints()->site);
    std::fflush(stdout);

    const sigset_t signals = end_signals();
    int came = 0;
    sigwait(&signals, &came);
    return {};
}

}

int main(int count, char** arguments) {
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    const sigset_t signals = end_signals();
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    auto served = serve(count > 1 ? arguments[1] : "");
    if (served) return 0;
    fmt::print(stderr, "local-service: {}\n", served.error().text);
    return 1;
}
