/*
 * Times a community request against a local service, first alone with an instant reply, then a
 * hundred at once over one shared client.
 */
#include "service/requests.h"
#include "measure.h"
#include "support/folder.h"
#include "support/local_service.h"
#include <thread>

void request_benchmarks() {
    TemporaryFolder folder;
    support::LocalService service({.folder = folder.path, .keeps_log = false});
    net::Client client(service.endpoints());
    auto ask = [&] { service::send_community_request(client, account::hub, {"snapshot"}).value(); };

    service.script("GET /api/hub/snapshot", {200, "{}"});
    measure("Community: a request", 0, ask);
    service.script("GET /api/hub/snapshot", [](auto&) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        return support::Reply{200, "{}"};
    });
    measure("Community: a hundred that wait 100 ms", 0, [&] {
        // Its end joins the threads, so the time covers every reply. One after another they would
        // take 10 s.
        std::vector<std::jthread> pages;
        for (int i = 0; i < 100; ++i) pages.emplace_back(ask);
    });
}
