#include "shell/access.h"
#include <doctest/doctest.h>

using namespace shell;

TEST_CASE("the catalogues name a permission to allow and one to deny for every operation") {
    struct { const char* module; std::size_t permissions; std::vector<std::string> first; std::string last; std::size_t by_default; } cases[] = {
        {"core", 0, {"core:path:default", "core:event:default", "core:window:default"}, "core:tray:default", 9},
        {"core:app", 32, {"allow-version", "allow-name", "allow-shell-version"}, "allow-supports-multiple-windows", 8},
        {"core:event", 8, {"allow-listen"}, "allow-emit-to", 4},
        {"core:image", 10, {"allow-new"}, "allow-size", 5},
        {"core:menu", 44, {"allow-new", "allow-append"}, "allow-set-icon", 22},
        {"core:path", 16, {"allow-resolve-directory"}, "allow-is-absolute", 8},
        {"core:resources", 2, {"allow-close"}, "allow-close", 1},
        {"core:tray", 24, {"allow-new", "allow-get-by-id"}, "allow-set-show-menu-on-left-click", 12},
        {"core:webview", 36, {"allow-get-all-webviews"}, "allow-internal-toggle-devtools", 4},
        {"core:window", 158, {"allow-get-all-windows", "allow-scale-factor"}, "allow-internal-toggle-maximize", 28},
        {"dialog", 10, {"allow-message", "allow-save"}, "allow-open", 3},
        {"opener", 7, {"allow-open-url", "allow-reveal-item-in-dir"}, "allow-default-urls", 3},
        {"updater", 8, {"allow-check"}, "allow-download-and-install", 4},
    };
    CHECK(catalogues().size() == std::size(cases));
    for (auto& [module, permissions, first, last, by_default] : cases) {
        CAPTURE(module);
        auto& catalogue = catalogues().at(module);
        CHECK(catalogue.permissions.size() == permissions);
        REQUIRE(catalogue.default_set.size() == by_default);
        CHECK(std::equal(first.begin(), first.end(), catalogue.default_set.begin()));
        CHECK(catalogue.default_set.back() == last);
    }
    auto& dialog = catalogues().at("dialog").permissions;
    CHECK(dialog.at("allow-ask").allows == Names{"message"});
    CHECK(dialog.at("deny-confirm").denies == Names{"message"});
    auto& window = catalogues().at("core:window").permissions;
    CHECK(window.begin()->first == "allow-activity-name");
    CHECK(window.rbegin()->first == "deny-unminimize");
    CHECK(window.at("deny-set-size").allows.empty());
    CHECK(catalogues().at("opener").permissions.at("allow-default-urls").addresses.size() == 4);
}

TEST_CASE("the grants of the windows") {
    std::map<std::vector<std::string_view>, int> by_windows;
    std::map<std::string, int> by_module;
    for (auto& [operation, row] : granted_operations()) {
        std::vector<std::string_view> windows;
        for (auto& grant : row) windows.push_back(grant.window);
        ++by_windows[windows];
        ++by_module[operation.substr(7, operation.find('|') - 7)];
    }
    CHECK(by_windows == decltype(by_windows){
        {{"friends-chat", "game-overlay", "game-pin", "main"}, 91},
        {{"friends-chat", "game-overlay", "main"}, 3},
        {{"friends-chat", "game-overlay", "game-pin", "main", "tolvu-tray-menu"}, 2},
        {{"friends-chat", "main"}, 1}});
    CHECK(by_module == decltype(by_module){{"app", 8}, {"event", 4}, {"image", 5}, {"menu", 22}, {"opener", 1}, {"path", 8},
                                           {"resources", 1}, {"tray", 12}, {"webview", 4}, {"window", 32}});

    struct { const char* operation; const char* window; bool admitted; } cases[] = {
        {"plugin:window|close", "main", true},
        {"plugin:window|close", "game-pin", false},
        {"plugin:window|start_dragging", "game-pin", true},
        {"plugin:window|maximize", "main", false},
        {"plugin:window|title", "main2", false},
        {"plugin:window|title", "social", false},
        {"plugin:event|listen", "tolvu-tray-menu", true},
        {"plugin:event|emit", "tolvu-tray-menu", false},
        {"plugin:opener|open_url", "game-overlay", false},
        {"plugin:opener|open_path", "main", false},
        {"plugin:dialog|open", "main", false},
        {"plugin:updater|check", "main", false},
    };
    for (auto& [operation, window, admitted] : cases) {
        CAPTURE(operation);
        CAPTURE(window);
        CHECK(admit_operation(operation, window).has_value() == admitted);
    }
    CHECK(admit_operation("plugin:window|show", "main").error() == "Command plugin:window|show not allowed by ACL");
}

TEST_CASE("pages open web links only") {
    CHECK(admit_link("https://example.org/a/b", "main"));
    CHECK(admit_link("http://example.org", "friends-chat"));
    CHECK(admit_link("mailto:a@example.org", "main").error() == "Not allowed to open url mailto:a@example.org");
    CHECK_FALSE(admit_link("https://example.org", "game-overlay"));
}
