/*
 * Deletes a recording while writes fail for lack of space, and expects both the film and its entry
 * in the list to go. Filmed prepares a profile, a desktop and a capture state, and puts one listed
 * film into them.
 */
#include "capture/library.h"
#include "account/account.h"
#include "capture/state.h"
#include "support/desktop.h"
#include "support/profile.h"
#include <doctest/doctest.h>

namespace {

// A player with a film, which fills the disk.
struct Filmed : Profile {
    // Members are built in this order, and later ones take earlier ones: the client and the
    // account need the endpoints, the state needs nearly all before it.
    const std::shared_ptr<const net::Endpoints> endpoints = std::make_shared<net::Endpoints>();
    net::Client client{endpoints};
    account::Connection connection;
    account::Account account{store, connection, endpoints, {folder.path, platform::Vault(folder / "key")},
                             [](auto, auto) {}};
    Desktop desktop;
    overlay::Overlay overlay{*desktop.shell, store, account, folder.path};
    capture::State state{*desktop.shell, store, account, overlay, client, folder.path};
    const std::string id = "6f1b3c52-8a0d-4e57-9c21-3d5e7a90b412";
    files::Path film;

    Filmed() {
        const std::string file = capture::capture_file_name(capture::Kind::recording, id);
        film = capture::check_capture_storage(state.root).value() / file;
        write_text(film, "a long film");
        REQUIRE(capture::add_capture(state, {.id = id, .file = file, .kind = "recording",
                                             .owner = capture::capture_owner(state).value()}));
    }
};

}

TEST_CASE("on a full disk a film can be deleted, which makes the room") {
    Filmed player;
    files::interfere([&](files::Step step, const files::Path&) {
        // Writes fail just as long as the film exists, so a list written before the film is gone
        // would fail.
        const bool is_full = step == files::Step::write && std::filesystem::exists(player.film);
        return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    const auto deleted = capture::delete_capture(player.state, player.id, {});
    // The hook refers to the local player, so it has to be taken out before the player goes.
    files::interfere({});
    CHECK(deleted);
    CHECK_FALSE(std::filesystem::exists(player.film));
    CHECK(capture::read_capture_index(player.state.root)->empty());
}
