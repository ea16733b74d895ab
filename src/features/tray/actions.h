#pragma once
#include "account/account.h"
#include "community/chat_window.h"
#include "community/library_pages.h"
#include "core/core.h"
#include "downloads/records.h"
#include "self_update/restart.h"

namespace tray {

// What choosing a row of the tray's menu does. Whatever goes wrong is told in the main window.
struct Actions {
    shell::Shell& shell;
    Store& store;
    community::LibraryPages& pages;
    community::ChatWindow& chat;
    const self_update::Restart* restart = nullptr;            // none: this launcher does not update itself
    account::Account* account = nullptr;                      // who may play offline

    void run(std::string_view row) const;

private:
    void open_page(community::LibraryTarget page) const;
    void open_recent_game(std::string_view id) const;
    void open_friends() const;
    void steer_downloads(downloads::ActionForAll action) const;
    void quit() const;
};

}
